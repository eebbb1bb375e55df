import type {
  DocumentSelectionResult,
  LocalSource,
  LocalSourceLinkRequest,
  LocalSourceLinkResult,
  LocalSourcePlan,
  LocalSourceScanStatus,
} from '@tarrowind/shared/app-records/local-sources.ts';
import type { BackgroundService } from './background-service.ts';

/** Local folders that are scanned as sources of a project. */
export interface SourceServices {
  coordinator: SourceCoordinator;
}

export interface SourceCoordinator extends BackgroundService {
  list(): LocalSource[];
  /** The latest scan of one source, or of all, since the app started. */
  status(sourceId?: string): LocalSourceScanStatus[];
  /** A preview of what linking the folder would do. It can be confirmed for five minutes. */
  discover(folder: string): Promise<LocalSourcePlan>;
  confirmLink(request: LocalSourceLinkRequest): Promise<LocalSourceLinkResult>;
  /** Answers once the scan has started. */
  scan(sourceId: string): Promise<LocalSourceScanStatus>;
  cancel(sourceId: string): Promise<LocalSourceScanStatus>;
  setAutoRefresh(sourceId: string, enabled: boolean): Promise<LocalSource>;
  setDocumentSelection(sourceId: string, paths: readonly string[]): Promise<DocumentSelectionResult>;
  /** On this computer only: the service keeps the source. */
  disconnect(sourceId: string): Promise<void>;
}
