export interface DocumentVisibilityInput {
  id: string;
  kind: string;
  /** The lifecycle status, such as "approved" or "archived". */
  status: string;
  /** The metadata key `status`. */
  metadataStatus: string | null;
  /** The metadata key `superseded_by`. */
  metadataSupersededBy: string | null;
}

/** Whether a document may serve as live context. */
export function isDocumentVisible(document: DocumentVisibilityInput, { includeBackground = false } = {}): boolean {
  if (document.status === 'archived' || !isCurrent(document, includeBackground)) return false;
  const needsApproval = document.kind === 'goal' || document.kind === 'skill';
  return !needsApproval || document.status === 'approved';
}

/** A metadata status has the last word; only without one does a superseded-by mark count. */
function isCurrent({ id, metadataStatus, metadataSupersededBy }: DocumentVisibilityInput, includeBackground: boolean) {
  if (metadataStatus) return metadataStatus === 'active' || (includeBackground && metadataStatus === 'background');
  const successor = metadataSupersededBy?.trim();
  return !successor || successor === id;
}
