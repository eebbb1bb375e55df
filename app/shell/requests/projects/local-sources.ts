/*
 * Lets the manager discover, link, scan and disconnect local sources. Most requests go to the
 * engine's coordinator. Linking and disconnecting go to `localSources` itself and then through
 * `thenRefreshTray`. What the page sends is checked first, so a refused request starts no work.
 */
import { localSources } from '../../../windows/bridge/areas/projects.ts';
import {
  optional,
  requireAccountId,
  requireDocumentSelection,
  requireLinkPreviewId,
  requireLocalSourceId,
  requireObject,
  requireOnOff,
  requireProjectId,
  requireProjectName,
  requireWorkspaceRoot,
} from '../../gate/argument-checks.ts';
import { type Route, routes } from '../../gate/handler.ts';
import { requireEngine, type Shell } from '../../shell.ts';
import { thenRefreshTray } from './then-refresh-tray.ts';

export function answerLocalSources(shell: Shell): Route[] {
  const sources = () => requireEngine(shell).localSources.coordinator;
  return routes(localSources, {
    discoverLocalSources: {
      from: 'manager',
      takes: 1,
      run: ([root]) => sources().discover(requireWorkspaceRoot(root)),
    },
    confirmLocalSources: {
      from: 'manager',
      takes: 1,
      run([request]) {
        // The fields are checked one by one and copied into a new record, so anything else in the
        // request stays behind. Project id and name may each be left out.
        const link = requireObject(request, 'Invalid local source link request.');
        const linking = requireEngine(shell).localSources.linkLocalSources({
          planId: requireLinkPreviewId(link.planId),
          accountId: requireAccountId(link.accountId),
          projectId: optional(requireProjectId)(link.projectId),
          projectName: optional(requireProjectName)(link.projectName),
        });
        // The linking is already under way here; the helper gets its promise, not a function to
        // start it.
        return thenRefreshTray(shell, linking);
      },
    },
    scanLocalSource: { from: 'manager', takes: 1, run: ([id]) => sources().scan(requireLocalSourceId(id)) },
    cancelLocalSourceScan: { from: 'manager', takes: 1, run: ([id]) => sources().cancel(requireLocalSourceId(id)) },
    getLocalSourceStatus: {
      from: 'manager',
      takes: 1,
      // The id may be left out. The fallback turns a null into undefined, so the engine sees one
      // form of "no id".
      run: ([id]) => sources().status(optional(requireLocalSourceId)(id) ?? undefined),
    },
    setLocalSourceAutoRefresh: {
      from: 'manager',
      takes: 2,
      run([id, choice]) {
        // Checked before the id, so a request with both faults is refused for its setting.
        const enabled = requireOnOff(choice, 'Invalid auto-refresh setting.');
        return sources().setAutoRefresh(requireLocalSourceId(id), enabled);
      },
    },
    syncLocalSourceDocuments: {
      from: 'manager',
      takes: 2,
      run([id, selection]) {
        // Here too the second value is checked first, and a faulty selection is refused before the
        // id is looked at.
        const paths = requireDocumentSelection(selection);
        return sources().setDocumentSelection(requireLocalSourceId(id), paths);
      },
    },
    disconnectLocalSource: {
      from: 'manager',
      takes: 1,
      // The id is checked while the arguments are being worked out, so a bad one throws before the
      // disconnecting starts and before the tray helper is called.
      run: ([id]) =>
        thenRefreshTray(shell, requireEngine(shell).localSources.disconnectLocalSource(requireLocalSourceId(id))),
    },
  });
}
