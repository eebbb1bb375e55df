/*
 * Shows the account, project and folder of the draft once more before anything is saved.
 * Confirming hands over to `ProjectLink.link`, which creates the project first if the draft has
 * none; going back only leaves the review and keeps the draft.
 */
import type { ComponentChildren } from 'preact';
import { Icon } from '../../look/art/Icon.tsx';
import type { IconName } from '../../look/art/icon-paths.ts';
import { Card } from '../../look/layout/Card.tsx';
import { ActionButton, BackButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { View } from '../frame/View.tsx';
import { FolderPath } from './FolderPath.tsx';
import './views.css';

export function ConfirmLinkView() {
  const { projectLink } = useSetup();
  // `project` is undefined while the project is still to be created, and that decides the name,
  // button and caption below. If the creation succeeds but the link fails, the draft already holds
  // the new id, so the button turns from "Create and link" into "Confirm link".
  const { account, project, newName } = projectLink;
  return (
    <View
      heading="Confirm your project link"
      subtitle="Check the account, project, and local folder. Only confirm when all three are right."
      back={<BackButton does={() => projectLink.leaveReview()} />}
      onward={
        <ActionButton kind="primary" does={() => projectLink.link()}>
          {project ? 'Confirm link' : 'Create and link'}
        </ActionButton>
      }
    >
      <Card class="link-facts">
        <dl>
          <Fact icon="account" name="Account">
            {account?.name}
          </Fact>
          <Fact icon="memory" name="Project">
            {project?.name ?? newName}
          </Fact>
          <Fact icon="folder" name="Folder">
            <FolderPath root={projectLink.draft.value.root} />
          </Fact>
        </dl>
      </Card>
      <p class="caption">
        {project
          ? 'This saves a folder link. No scan will start. A CONTRACT.md in the folder will sync and, in a Vextal Feryl project, so will your agents’ memories, plans and skills.'
          : 'This creates the named project and links the folder. No scan will start. A CONTRACT.md in the folder will sync.'}
      </p>
    </View>
  );
}

/**
 * The `div` keeps a term and its value together, which HTML allows inside a `dl`.
 */
function Fact({ icon, name, children }: { icon: IconName; name: string; children: ComponentChildren }) {
  return (
    <div>
      <dt>
        <Icon name={icon} />
        {name}
      </dt>
      <dd class="selectable">{children}</dd>
    </div>
  );
}
