/*
 * Shows a settings row whose button leads to the models view, and nothing at all while models
 * aren't offered.
 */
import { showView } from '../../manager/frame/navigation.ts';
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Row } from '../../windows/look/layout/List.tsx';
import { modelsOffered } from './folder/folder-state.ts';

export function ModelsSetting() {
  // Reading the signal here lets the row appear or vanish without a reload of the page.
  if (!modelsOffered.value) return null;
  return (
    <Row
      lead={<IconTile name="agents" />}
      title="Models for Vextal Agent"
      detail="Connect a provider API or a model server, and set each model’s task limits."
      actions={<Button onClick={() => showView('nativeModels')}>Manage models</Button>}
    />
  );
}
