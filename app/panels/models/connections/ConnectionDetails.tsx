/*
 * Draws the foldable part of the model form that describes a connection: its name, address,
 * format, server software and the choices about network, local use and key. The values come from
 * the shared draft, and each change goes back through editConnection as a single field, so no
 * second copy can drift from the draft. The fold is kept in the draft as well, which lets other
 * actions open it. The button at the end submits what has been entered for approval.
 */
import type { EndpointKind } from '@tarrowind/shared/agent/views/models.ts';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { forThisComputer } from '../../../windows/copy/this-computer.ts';
import { Choice } from '../../../windows/look/controls/Choice.tsx';
import { Field, TextInput } from '../../../windows/look/controls/Field.tsx';
import { Select } from '../../../windows/look/controls/Select.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { approvedConnection } from '../form/form-draft.ts';
import { draft, editConnection, fold } from '../form/form-state.ts';
import { Options } from '../form/Options.tsx';
import { WorkButton } from '../form/WorkButton.tsx';
import { reviewConnection } from './actions.ts';

/**
 * Turns the protocol table into plain value and label pairs. A protocol added to the table appears
 * in the select without a change here.
 */
const API_FORMATS = Object.fromEntries(Object.entries(modelProtocols).map(([protocol, { name }]) => [protocol, name]));

/**
 * The Record type demands a label for each kind, so a kind added to EndpointKind won't compile
 * until it is named here.
 */
const SERVER_SOFTWARE: Record<EndpointKind, string> = {
  provider: 'Cloud provider',
  ollama: 'Ollama',
  mlx: 'MLX',
  lmstudio: 'LM Studio',
  openllm: 'OpenLLM',
  vllm: 'vLLM',
  llamacpp: 'llama.cpp',
  exo: 'Exo',
  'openai-compatible': 'Other compatible server',
};

/**
 * The selects hand back plain strings. The casts to WireProtocol and EndpointKind hold because the
 * options are built from the two tables above, so an option from elsewhere would break them
 * silently.
 */
export function ConnectionDetails() {
  // Reading the signal subscribes this component to the whole draft, so a preset or a saved
  // connection that fills the form from outside shows up in these fields at once.
  const form = draft.value;
  // `open` is controlled by the draft. That matters when a key or check action finds no approved
  // connection: it sets detailsOpen, and the user sees the fields that still need a review. The
  // review button is the primary one until the form holds an approved connection, then steps back
  // to secondary so that the next steps stand out.
  return (
    <Disclosure title="Connection details" open={form.detailsOpen} onToggle={(detailsOpen) => fold({ detailsOpen })}>
      <div class="stack">
        <div class="field-pairs">
          <Field label="Name">
            <TextInput
              maxLength={80}
              placeholder="My local models"
              value={form.name}
              onChange={(name) => editConnection({ name })}
            />
          </Field>
          <Field label="Server address">
            <TextInput
              type="url"
              spellcheck={false}
              placeholder="https://models.example.com/v1"
              value={form.baseUrl}
              onChange={(baseUrl) => editConnection({ baseUrl })}
            />
          </Field>
          <Field label="API format">
            <Select value={form.protocol} onChange={(value) => editConnection({ protocol: value as WireProtocol })}>
              <Options labels={API_FORMATS} />
            </Select>
          </Field>
          <Field label="Server software">
            <Select value={form.kind} onChange={(value) => editConnection({ kind: value as EndpointKind })}>
              <Options labels={SERVER_SOFTWARE} />
            </Select>
          </Field>
        </div>
        <div class="connection-choices">
          <Choice
            label={forThisComputer('Allow HTTP on this Mac or a private network')}
            checked={form.privateNetwork}
            onChange={(privateNetwork) => editConnection({ privateNetwork })}
          />
          <Choice
            label="This server runs all models locally, with cloud forwarding disabled"
            checked={form.localInference}
            onChange={(localInference) => editConnection({ localInference })}
          />
          <Choice label="No API key is needed" checked={form.noKey} onChange={(noKey) => editConnection({ noKey })} />
        </div>
        <div class="cluster">
          <WorkButton kind={approvedConnection(form) ? 'secondary' : 'primary'} work={reviewConnection}>
            Review connection
          </WorkButton>
        </div>
      </div>
    </Disclosure>
  );
}
