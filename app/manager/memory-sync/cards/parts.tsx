/** The small pieces that the cards are made of. */
import type { ComponentChildren } from 'preact';
import { Icon } from '../../../windows/look/art/Icon.tsx';
import { Button, type ButtonProps } from '../../../windows/look/controls/Button.tsx';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { List } from '../../../windows/look/layout/List.tsx';
import { ferylHandlers } from '../actions.ts';
import type { PickAction } from '../models/picks.ts';
import type { BadgeModel } from '../models/words.ts';
import { ferylStore } from '../sync-state.ts';

/** Rests while an action runs. */
export function ActionButton(props: ButtonProps) {
  return <Button size="small" busy={ferylStore.busy.value} {...props} />;
}

/** Keyed by place, so that "Include" keeps the focus when it turns into "Clear pick". */
export function PickButtons({ itemKey, title, actions }: { itemKey: string; title: string; actions: PickAction[] }) {
  return actions.map(({ label, pick }, place) => (
    <ActionButton key={place} aria-description={title} onClick={() => ferylHandlers.setItemPick(itemKey, pick)}>
      {label}
    </ActionButton>
  ));
}

/** For all sources of a plan or skill that is held back. */
export function IncludeButton({ itemKeys, title }: { itemKeys: string[]; title: string }) {
  return (
    <ActionButton aria-description={title} onClick={() => ferylHandlers.setItemPicks(itemKeys, 'include')}>
      Include
    </ActionButton>
  );
}

/** A row's title, if it has one, and the badges after it. */
export function Badged({ badges, children }: { badges: BadgeModel[]; children?: ComponentChildren }) {
  return (
    <span class="badged">
      {children && <span class="selectable">{children}</span>}
      {badges.map(({ label, tone }) => (
        <Badge key={label} tone={tone}>
          {label}
        </Badge>
      ))}
    </span>
  );
}

/** Rows under a heading of their own, inside a card's group. */
export function SubList(props: { heading: string; hint?: string | null; children: ComponentChildren }) {
  return (
    <>
      <h3 class="sub-heading">
        {props.heading} {props.hint && <span class="caption">{props.hint}</span>}
      </h3>
      <List label={props.heading}>{props.children}</List>
    </>
  );
}

export function Lines({ lines }: { lines: readonly string[] }) {
  return lines.map((line, place) => (
    <p key={place} class="caption selectable">
      {line}
    </p>
  ));
}

export function FoldedLines({ title = 'More details', lines }: { title?: string; lines: readonly string[] }) {
  if (lines.length === 0) return null;
  return (
    <Disclosure title={title}>
      <Lines lines={lines} />
    </Disclosure>
  );
}

/** Faults that stand in a report. Unlike the failure of an action they are not read out at once. */
export function Faults({ texts }: { texts: readonly string[] }) {
  return texts.map((text, place) => (
    <p key={place} class="error-line">
      <Icon name="danger" size={15} />
      {text}
    </p>
  ));
}

export function Excerpt({ text }: { text: string | undefined }) {
  return text ? <pre class="excerpt selectable">{text}</pre> : null;
}
