import { Fragment } from 'preact';
import './views.css';

/** A folder's whole path, in which its own name stands out. A long one breaks after a separator where it can. */
export function FolderPath({ root }: { root: string }) {
  const parents = root.split(/(?<=[\\/])/);
  const name = parents.pop();
  return (
    <span class="folder-path selectable">
      {parents.map((parent, depth) => (
        <Fragment key={depth}>
          {parent}
          <wbr />
        </Fragment>
      ))}
      <b>{name}</b>
    </span>
  );
}
