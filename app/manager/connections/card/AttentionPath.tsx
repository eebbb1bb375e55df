import './card.css';

/** The file or folder that only its owner can put right. */
export function AttentionPath({ path }: { path: string }) {
  return (
    <p class="agent-reason" data-tone="muted">
      Needs attention: <span class="agent-path">{path}</span>
    </p>
  );
}
