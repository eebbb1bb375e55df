/** Every control on one page, to test them and to look at them side by side. */
import { signal } from '@preact/signals';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { errorPlace } from '../../kit/error-place.ts';
import { AgentInitials } from '../art/AgentInitials.tsx';
import { Icon } from '../art/Icon.tsx';
import { IconTile } from '../art/IconTile.tsx';
import { type IconName, iconPaths } from '../art/icon-paths.ts';
import { Mark } from '../art/Mark.tsx';
import { Button, IconButton } from '../controls/Button.tsx';
import { Field, TextInput } from '../controls/Field.tsx';
import { Segmented } from '../controls/Segmented.tsx';
import { Select } from '../controls/Select.tsx';
import { Switch } from '../controls/Switch.tsx';
import { Badge, StatusDot } from '../feedback/Badge.tsx';
import { Banner } from '../feedback/Banner.tsx';
import { EmptyState } from '../feedback/EmptyState.tsx';
import { ErrorLine } from '../feedback/ErrorLine.tsx';
import { Progress, Spinner } from '../feedback/Progress.tsx';
import { Card } from '../layout/Card.tsx';
import { Disclosure } from '../layout/Disclosure.tsx';
import { Group } from '../layout/Group.tsx';
import { Heading } from '../layout/Heading.tsx';
import { List, Row } from '../layout/List.tsx';
import { mount } from '../mount.ts';
import { askToConfirm } from '../overlays/ask-to-confirm.tsx';
import { Dialog } from '../overlays/Dialog.tsx';
import './gallery.css';

/**
 * Repeats the members of `Tone` by hand, so a tone added there is not drawn here until it is
 * listed too. `as const` keeps each entry a literal instead of widening it to a plain string.
 */
const tones = ['ok', 'info', 'muted', 'warn', 'danger', 'private', 'accent'] as const;
/**
 * The option in the middle is disabled, so the segmented control is seen with a choice that can't
 * be taken between two that can.
 */
const modes = [
  { value: 'normal', label: 'Normal' },
  { value: 'read_only', label: 'Read-only', disabled: true },
  { value: 'private', label: 'Private' },
];
/**
 * Both error lines below are given this one place, so a single error is drawn in the normal and in
 * the plain form.
 */
const errors = errorPlace();
// Shown before the page is mounted, so the error lines have their text from the first draw,
// without anything being pressed.
errors.show(new Error('connect ECONNRESET'));
/**
 * "Work" sets it and "Finish" clears it. It lives outside the components because `Controls` writes
 * it while `Gallery` reads it.
 */
const working = signal(false);

/** What the controls have asked for. Nothing is granted, so none of them may move. */
const asked = signal<string[]>([]);
/**
 * Assigns a new array instead of pushing, because a signal announces a change only when its value
 * is another object. Everything is logged as text: `private` and then `true` are drawn as
 * "private,true".
 */
const note = (value: unknown) => (asked.value = [...asked.value, String(value)]);

/**
 * Signs nobody out; it only logs the answer, `true` for "Sign out" and `false` for "Cancel" or
 * Escape. The question is not marked `dangerous`, so its confirming button is drawn as `primary`.
 */
async function signOut() {
  const question = { title: 'Sign out on this computer?', detail: 'Your projects stay.', confirmLabel: 'Sign out' };
  note(await askToConfirm(question));
}

/**
 * The values handed to the inputs are constants, and `note` is what they report to, so a request
 * ends up in "Asked for" and not in the control. Reading `asked.value` while drawing is what
 * redraws the list after each request. The icons come from the keys of `iconPaths`, so a new icon
 * appears without a change here.
 */
function Controls() {
  return (
    <div class="stack">
      <Heading subtitle="Every control of the windows." actions={<Mark size={40} />}>
        Gallery
      </Heading>
      <div class="cluster">
        <Button kind="primary" onClick={signOut}>
          Ask
        </Button>
        <Button onClick={() => (working.value = true)}>Work</Button>
        <Button kind="quiet">Later</Button>
        <Button kind="dangerous">Remove</Button>
        <Button icon="refresh" busy onClick={() => note('refresh')}>
          Refresh
        </Button>
        <Button size="small">Small</Button>
        <IconButton icon="close" label="Dismiss" />
      </div>
      <div class="cluster">
        <Segmented label="Mode" options={modes} value="normal" onChange={note} />
        <Switch label="Off" checked={false} onChange={note} />
        <Switch label="On" checked busy onChange={note} />
      </div>
      <Field label="Name">
        <TextInput value="" placeholder="e.g. Customer portal" onChange={note} />
      </Field>
      <Field label="Account">
        <Select value="Personal" onChange={note}>
          <option>Personal</option>
          <option>Team</option>
        </Select>
      </Field>
      <div class="cluster">
        {(Object.keys(iconPaths) as IconName[]).map((name) => (
          <Icon key={name} name={name} size={24} />
        ))}
      </div>
      <Card>
        <EmptyState icon="folder">No linked projects on this computer yet.</EmptyState>
      </Card>
      <Disclosure title="Asked for" open>
        <output>{asked.value.join()}</output>
      </Disclosure>
    </div>
  );
}

/**
 * Nothing here changes after the first draw. Progress appears once without a value and once at
 * 0.4, for work of unknown and of known extent. The agent rows follow `codingAgentIds`, with
 * "other" added by hand; the ids serve as keys, so they must stay distinct.
 */
function Feedback() {
  return (
    <div class="stack">
      <div class="cluster">
        {tones.map((tone) => (
          <Badge key={tone} tone={tone}>
            {tone}
          </Badge>
        ))}
        <Spinner />
      </div>
      <p>
        <StatusDot tone="ok">On a dot</StatusDot> <span>in a line</span>
      </p>
      <Banner tone="private" actions={<Button size="small">Turn off</Button>}>
        Private mode is on.
      </Banner>
      <Banner tone="warn" title="Memory settings changed">
        Review the change.
      </Banner>
      <ErrorLine place={errors} />
      <ErrorLine place={errors} plain />
      <Progress label="Preparing" />
      <Progress label="Downloading" value={0.4} />
      <Group title="Agents">
        <List>
          {[...codingAgentIds, 'other'].map((id) => (
            <Row
              key={id}
              lead={<AgentInitials hostId={id} />}
              title={id}
              detail={<StatusDot tone="ok">Active</StatusDot>}
            />
          ))}
          <Row lead={<IconTile name="folder" tone="accent" />} title="Portal" actions={<Button>Open</Button>} />
        </List>
      </Group>
    </div>
  );
}

/**
 * The dialog is drawn only while `working` is true, and drawing it is what opens it. It gets no
 * `onClose`, so Escape does not dismiss it and "Finish" is the way out.
 */
function Gallery() {
  return (
    <main class="gallery">
      <Controls />
      <Feedback />
      {working.value && (
        <Dialog
          title="Working"
          actions={<Button onClick={() => (working.value = false)}>Finish</Button>}
          working="Working"
        />
      )}
    </main>
  );
}

// Must stay last: drawing starts at once and reads the constants above, which would not be
// initialised yet if this ran earlier.
mount(<Gallery />);
