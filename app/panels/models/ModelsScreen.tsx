/*
 * Lays out the screen on which a project is chosen and its models are added, found and edited. It
 * holds no state of its own: shared signals say whether the folder is ready, and the buttons hand
 * their work to functions from the connection and form modules. Most ways of adding a model are
 * disabled together until the folder is ready. Messages from those actions appear in one status
 * line below the buttons, while the model form sits at the end of the same page.
 */
import { useKeptFocus } from '../../manager/frame/kept-focus.ts';
import { send } from '../../manager/frame/page-events.ts';
import { forThisComputer } from '../../windows/copy/this-computer.ts';
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import type { IconName } from '../../windows/look/art/icon-paths.ts';
import { Button } from '../../windows/look/controls/Button.tsx';
import { CardButton } from '../../windows/look/layout/Card.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { findLocalServers, getSavedConnections } from './connections/find-connections.ts';
import { ready } from './folder/folder-state.ts';
import { ProjectChooser, RefreshButton } from './folder/ProjectChooser.tsx';
import { StatusLine } from './folder/StatusLine.tsx';
import { settingsStatus } from './folder/status-lines.ts';
import { editModel } from './form/form-state.ts';
import type { PresetKey } from './form/presets.ts';
import { WorkButton } from './form/WorkButton.tsx';
import { ModelForm } from './saved-models/ModelForm.tsx';
import { SavedModels } from './saved-models/SavedModels.tsx';
import './models.css';

export function ModelsScreen() {
  // One flag for the buttons below, so they go on and off together. Reading the signal during
  // render is what makes the screen draw again when readiness changes.
  const disabled = !ready.value;
  // Gets the same flag as the buttons, because a button that becomes disabled while focused would
  // otherwise leave the keyboard user without a place on the page.
  useKeptFocus(disabled);
  return (
    <div class="models">
      <div>
        <p class="eyebrow">Vextal Agent</p>
        <Heading
          subtitle="Use a provider API key or a model server. Coding app CLIs use their own sign-in and do not need a model connection here. API keys stay in this computer’s protected storage."
          actions={<Button onClick={() => send('vextal:return-to-agent', null)}>Back to Vextal Agent</Button>}
        >
          Your models
        </Heading>
      </div>
      <ProjectChooser>
        <RefreshButton />
      </ProjectChooser>
      <SavedModels />
      <div class="stack">
        <div class="model-sources">
          <Source icon="globe" preset="openai" title="Direct API provider">
            OpenAI, Anthropic, Google, xAI, or a compatible API
          </Source>
          <Source icon="computer" preset="lmstudio" title="Local model">
            LM Studio, Ollama, or another server you run
          </Source>
        </div>
        <div class="cluster">
          <Button icon="plus" disabled={disabled} onClick={editModel}>
            Add a model
          </Button>
          <WorkButton disabled={disabled} work={findLocalServers}>
            {forThisComputer('Find models on this Mac')}
          </WorkButton>
          <WorkButton disabled={disabled} work={getSavedConnections}>
            Get saved connections
          </WorkButton>
        </div>
        <StatusLine place={settingsStatus} />
      </div>
      <ModelForm />
    </div>
  );
}

/**
 * `children` is a plain string, not markup, because it is set as a small caption after the title.
 */
interface SourceProps {
  icon: IconName;
  preset: PresetKey;
  title: string;
  children: string;
}

/**
 * A shortcut into the form with the provider already chosen: the "Local model" card passes the
 * lmstudio preset, the other one openai. It reads readiness itself instead of taking it as a prop,
 * so a new card can't be left enabled by a forgotten argument.
 */
function Source({ icon, preset, title, children }: SourceProps) {
  return (
    <CardButton disabled={!ready.value} onClick={() => editModel({ preset })}>
      <IconTile name={icon} tone="accent" />
      <span>
        <strong>{title}</strong> <span class="caption">{children}</span>
      </span>
    </CardButton>
  );
}
