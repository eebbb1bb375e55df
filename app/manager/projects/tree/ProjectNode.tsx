/*
 * Draws one project: its title and stats, the buttons for remembering and for linking a folder,
 * then its linked folders and local sources. The memory row appears under the header while the
 * project's remember object says it is shown, and both the button and the row work on that same
 * object. Focus moves into the row when it opens and goes back to the button if the row leaves
 * while holding it.
 */
import { gatedFeatureMessage } from '@tarrowind/core/engine/account/edition.ts';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { TextInput } from '../../../windows/look/controls/Field.tsx';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { FolderCard } from '../folders/FolderCard.tsx';
import { linkFolder } from '../link-folder.ts';
import { projectRepositorySources } from '../model/names.ts';
import type { TreeAccount, TreeProject } from '../model/project-tree.ts';
import { projectMatches } from '../search.ts';
import { SourceCard } from '../sources/SourceCard.tsx';
import { type QuickRemember, quickRememberOf } from './remember.ts';
import { projectTexts } from './texts.ts';

export function ProjectNode({ account, project }: { account: TreeAccount; project: TreeProject }) {
  const titleId = useId();
  const { title, stats } = projectTexts(account, project);
  const repositories = projectRepositorySources(project);
  const linked = project.linkedWorkspaces.length > 0;
  // Spread after the project when a FolderCard gets its parent, so these two ids win over fields
  // of the same name.
  const own = { id: project.id, accountId: account.id };
  // The row's visibility, text and status live in this object, not in the component, so the button
  // and the row can share them.
  const remember = quickRememberOf(project.id);
  // Undefined for an account that may use the feature. The button's title then falls back to the
  // hint, and without an aria-label its own text names it.
  const gated = account.feryl ? gatedFeatureMessage('remember') : undefined;
  const rememberButton = useRef<HTMLButtonElement>(null);
  // A project that does not match is hidden but keeps its place in the tree. Repositories are
  // listed from two upwards, and a source that is not local yields false, which renders nothing.
  return (
    <section class="project-node stack" aria-labelledby={titleId} hidden={!projectMatches(account, project)}>
      <div class="item-head">
        <div class="item-text">
          <div class="cluster">
            <h3 id={titleId}>{title}</h3>
            <Button
              ref={rememberButton}
              kind="quiet"
              size="small"
              disabled={account.feryl}
              title={gated ?? 'Save a one-line durable memory for this project'}
              aria-label={gated}
              aria-expanded={remember.shown.value}
              onClick={remember.toggle}
            >
              ✦ Remember
            </Button>
          </div>
          <p class="caption">{stats}</p>
          {repositories.length > 1 && (
            <ul class="cluster repositories" aria-label="GitHub sources">
              {repositories.map((name) => (
                <li key={name} title={`github.com/${name}`}>
                  <Badge>{name}</Badge>
                </li>
              ))}
            </ul>
          )}
        </div>
        <div class="cluster">
          <Badge tone={linked ? 'ok' : 'warn'}>{linked ? 'Connected' : 'Not linked'}</Badge>
          <Button size="small" busy={linkFolder.busy.value} onClick={() => linkFolder.run(own)}>
            Link folder
          </Button>
        </div>
      </div>
      {remember.shown.value && (
        <RememberRow remember={remember} accountId={account.id} onLeave={() => rememberButton.current?.focus()} />
      )}
      {project.linkedWorkspaces.map((workspace) => (
        <FolderCard key={workspace.owner_root} workspace={workspace} under={{ ...project, ...own }} />
      ))}
      {project.sources.map((source) => source.type === 'local' && <SourceCard key={source.id} source={source} />)}
    </section>
  );
}

interface RememberRowProps {
  remember: QuickRemember;
  accountId: string;
  /** The row goes while it holds the focus. */
  onLeave(): void;
}

/**
 * The input is controlled by the remember object, so unmounting this row does not discard what was
 * typed.
 */
function RememberRow({ remember, accountId, onLeave }: RememberRowProps) {
  const form = useRef<HTMLFormElement>(null);
  // Runs once per mount, when the form is already in the document and can take the focus. The
  // cleanup runs before the form is removed, so it can still tell whether the focus is inside. If
  // the user has moved elsewhere, as may happen before the timed close, the focus is left alone.
  // The onLeave of the first render is kept, which is fine because it reads its ref only when
  // called.
  useLayoutEffect(() => {
    const row = form.current;
    row?.querySelector('input')?.focus();
    return () => void (row?.contains(document.activeElement) && onLeave());
  }, []);
  // Escape closes the row through the same toggle as the button. During text composition the key
  // belongs to the input method, so it is ignored here.
  return (
    <form
      ref={form}
      class="remember-row"
      onKeyDown={({ key, isComposing }) => key === 'Escape' && !isComposing && remember.toggle()}
      onSubmit={submitTo(() => remember.save(accountId))}
    >
      <TextInput
        aria-label="Memory"
        maxLength={4000}
        placeholder="Remember: a durable fact, rule, or decision for this project…"
        value={remember.text.value}
        onChange={remember.type}
      />
      <Button type="submit" kind="primary" busy={remember.saving.value}>
        Save
      </Button>
      <p role="status" class="caption">
        {remember.status.value}
      </p>
    </form>
  );
}
