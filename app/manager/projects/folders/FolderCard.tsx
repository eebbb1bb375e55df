/*
 * Draws one local workspace as a card, either by itself or under a project. folderTexts chooses
 * the words, folderActionsOf supplies what the buttons run, and a CheckoutRow is drawn for each
 * checkout within the disclosure. Changing the project opens the picker dialog; the other buttons
 * act directly or after a question.
 */
import type { CatalogProject } from '@tarrowind/shared/app-records/projects.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { Item } from '../Item.tsx';
import type { LogicalWorkspace } from '../model/logical-workspace.ts';
import { normalizedLocalPath } from '../model/project-tree.ts';
import type { ProjectRef } from '../picker/choices.ts';
import { openProjectDialog } from '../picker/open-picker.tsx';
import { folderActionsOf } from './actions.ts';
import { CheckoutRow } from './CheckoutRow.tsx';
import { folderTexts, ownerPinQuestion } from './texts.ts';

interface FolderCardProps {
  /**
   * Its owner_root is the path shown and the one to which the card's actions are bound.
   */
  workspace: LogicalWorkspace;
  /** The project under which it is drawn. */
  under?: ProjectRef & CatalogProject;
  /**
   * Set by a search to take the card out of sight without unmounting it.
   */
  hidden?: boolean;
}

export function FolderCard({ workspace, under, hidden }: FolderCardProps) {
  // Under a project the title becomes general and the project's name is left out of the facts,
  // since the project above already says it.
  const { title, facts, badge, projectButton, checkouts } = folderTexts(workspace, under !== undefined);
  const { removePin, addSource } = folderActionsOf(workspace.owner_root);
  return (
    <Item
      icon="folder"
      title={title}
      badge={<Badge tone={badge.tone}>{badge.label}</Badge>}
      lines={[<code key="root">{workspace.owner_root}</code>, facts]}
      hidden={hidden}
    >
      {workspace.needs_attention && <Banner tone="danger">{workspace.attention_reasons.join(' · ')}</Banner>}
      <div class="cluster">
        <Button
          size="small"
          kind={projectButton.isPressing ? 'primary' : 'secondary'}
          aria-label={projectButton.name}
          onClick={() => openProjectDialog({ root: workspace.owner_change_root, nativeContext: false })}
        >
          {projectButton.label}
        </Button>
        {workspace.owner_remove_root && (
          <Button size="small" busy={removePin.busy.value} onClick={() => removePin.run(ownerPinQuestion(workspace))}>
            Remove owner pin
          </Button>
        )}
        {under && !hasSourceIn(under, workspace.owner_root) && (
          <Button size="small" busy={addSource.busy.value} onClick={() => addSource.run(under)}>
            Add as local source
          </Button>
        )}
      </div>
      <Disclosure title={checkouts}>
        <ul class="checkouts">
          {workspace.checkouts.map((checkout) => (
            <CheckoutRow key={checkout.canonical_root} checkout={checkout} />
          ))}
        </ul>
      </Disclosure>
    </Item>
  );
}

/**
 * Tells whether the project already has a local source at the folder or below it, in which case
 * adding one is not offered. Sources without a local part are passed over, and a project with no
 * sources gives false.
 */
function hasSourceIn({ sources }: CatalogProject, folder: string): boolean {
  // The closing slash on both sides makes whole names match: /w/app/ is a prefix of /w/app/ and
  // /w/app/docs/, but not of /w/app2/.
  const inside = `${normalizedLocalPath(folder)}/`;
  return sources.some(({ local }) => local && `${normalizedLocalPath(local.root)}/`.startsWith(inside));
}
