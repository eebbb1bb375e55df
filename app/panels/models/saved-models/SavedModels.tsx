/*
 * Lists the saved models, each with a button that opens the form on it. The name, icon and detail
 * depend on the connection, which is looked up by id.
 */
import { IconTile } from '../../../windows/look/art/IconTile.tsx';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { findEndpoint, preferences, ready } from '../folder/folder-state.ts';
import { editModel } from '../form/form-state.ts';
import { savedModelDetail, savedModelKey, savedModelLabel } from './texts.ts';

export function SavedModels() {
  if (preferences.value.length === 0) return null;
  return (
    <List label="Saved models">
      {preferences.value.map((saved) => {
        // May find nothing. The row is still shown and can be edited: heron-8b then reads "Model ·
        // heron-8b" and gets the computer icon.
        const connection = findEndpoint(saved.endpointId);
        const label = savedModelLabel(saved, connection);
        return (
          <Row
            key={savedModelKey(saved)}
            lead={<IconTile name={connection?.kind === 'provider' ? 'globe' : 'computer'} />}
            title={label}
            detail={savedModelDetail(saved, connection)}
            actions={
              <Button aria-label={`Edit ${label}`} disabled={!ready.value} onClick={() => editModel({ saved })}>
                Edit
              </Button>
            }
          />
        );
      })}
    </List>
  );
}
