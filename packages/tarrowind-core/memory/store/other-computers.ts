/** What the user decided on other computers, to which a cloud carries the same folder. */
import {
  choicesFrom,
  type HeldText,
  type MemorySyncChoices,
  type MemorySyncState,
  type Relation,
  tableOf,
} from './state.ts';

export interface OtherComputer {
  device_id: string;
  project_id: string | null;
  /** As seen from this one. */
  choices: MemorySyncChoices;
  /** The revision of this computer's choices that it has taken up. */
  heardOfUs: number;
}

/**
 * Its agents' files are to this computer as those of another checkout, though they may well have the same keys. So these
 * begin with their computer.
 */
export function asSeenFrom(deviceId: string, state: MemorySyncState): OtherComputer {
  const { device_id = state.lastReport?.device_id ?? '', project_id, heard } = state;
  const ours = `@${deviceId} `;
  const seen = (key: string) => {
    const full = isHere(key) ? `@${device_id} ${key}` : key;
    return full.startsWith(ours) ? full.slice(ours.length) : full;
  };
  // As a pass leaves them, or each computer would put them in order after the other.
  const places = (keys: string[]) => keys.map(seen).toSorted((a, b) => Number(isHere(b)) - Number(isHere(a)));
  const each = <Entry>(table: Record<string, Entry>, change: (entry: Entry) => Entry) =>
    tableOf<Entry>(Object.fromEntries(Object.entries(table).map(([hash, entry]) => [hash, change(entry)])));
  const placed = <Entry extends Pick<Relation, 'item_keys'>>(entry: Entry) => ({
    ...entry,
    item_keys: places(entry.item_keys),
  });
  const choices = {
    ...choicesFrom(state),
    items: tableOf<'include' | 'exclude'>(
      Object.fromEntries(Object.entries(state.items).map(([key, pick]) => [seen(key), pick])),
    ),
    heldTexts: each(state.heldTexts, placed),
    sharedAgain: each(state.sharedAgain, places),
    toldApart: each(state.toldApart, placed),
    undecided: each(state.undecided, placed),
  };
  return { device_id, project_id, choices, heardOfUs: heard[deviceId] ?? 0 };
}

/** The later choices hold. If neither had heard of the other's, what either holds back stays so. */
export function withChoicesOf(
  state: MemorySyncState,
  { device_id, choices, heardOfUs }: OtherComputer,
): MemorySyncState {
  if (choices.choicesRevision <= (state.heard[device_id] ?? 0)) return state;
  const heard = { ...state.heard, [device_id]: choices.choicesRevision };
  if (heardOfUs >= state.choicesRevision) {
    return { ...state, ...choices, heldTexts: asTheyStand(choices.heldTexts, state, choices), heard };
  }
  const [earlier, later] = choices.choicesRevision > state.choicesRevision ? [state, choices] : [choices, state];
  const sharedAgain = new Set(Object.keys(later.sharedAgain).map((hash) => earlier.heldTexts[hash]?.of));
  const held = Object.entries(earlier.heldTexts).filter(([, { of }]) => !sharedAgain.has(of));
  const heldTexts = asTheyStand({ ...Object.fromEntries(held), ...later.heldTexts }, state, choices);
  return { ...state, ...choicesFrom(later), choicesRevision: later.choicesRevision + 1, heldTexts, heard };
}

/** Each computer knows best what stands on its own disk. */
function asTheyStand(
  heldTexts: Record<string, HeldText>,
  ours: MemorySyncChoices,
  theirs: MemorySyncChoices,
): Record<string, HeldText> {
  const standing = Object.entries(heldTexts).map(([hash, text]): [string, HeldText] => {
    const [own, other] = [ours.heldTexts[hash], theirs.heldTexts[hash]];
    if (!own?.item_keys.some(isHere) || !other) return [hash, text];
    const left_out = own.left_out ?? other.left_out;
    const item_keys = [...own.item_keys.filter(isHere), ...other.item_keys.filter((key) => !isHere(key))];
    return [hash, { ...own, of: text.of, ...(left_out && { left_out }), item_keys }];
  });
  return tableOf(Object.fromEntries(standing));
}

function isHere(itemKey: string): boolean {
  return !itemKey.startsWith('@');
}
