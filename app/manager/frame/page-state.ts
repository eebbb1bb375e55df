/** What several screens show. Each value has one writer, named beside it, and is replaced whole. */
import { signal } from '@preact/signals';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';
import type { SetupProgress } from '../../windows/bridge/records/setup.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';

export type InventoryState = 'loading' | 'ready' | 'error';

/** Connections. */
export const latestIntegrationStatuses = signal<IntegrationInspection[]>([]);
export const integrationInventoryState = signal<InventoryState>('loading');

/** Projects. Undefined until the first load has ended, null after one that failed. */
export const projectCatalog = signal<ProjectCatalog | null | undefined>();

/** Memory. */
export const memoryState = signal<NativeMemoryState | null>(null);

/** App updates. */
export const appUpdateSnapshot = signal<AppUpdateState | null>(null);

/** The setup reminder; signing out clears it. */
export const setupState = signal<SetupProgress | null>(null);

/** For any failure that has no place of its own. The frame draws it over whichever view is shown. */
export const pageErrors = errorPlace();
