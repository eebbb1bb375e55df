/*
 * Answers the manager's memory-sync requests by handing them to the engine's `memorySync.feryl`.
 * Requests that carry a value go through `reading` or `changing`, which run a check before the
 * engine sees anything; the latter also marks the request as one that changes something. Two
 * requests do more work here: opening the account's web page, whose link is compared with the
 * known origins, and importing an export, for which the user picks the file.
 */
import { resolveApiBaseUrl } from '@tarrowind/core/engine/account/account-clients.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { memorySync } from '../../../windows/bridge/areas/memory.ts';
import type { Check } from '../../gate/argument-checks.ts';
import { type Handler, type Route, routes } from '../../gate/handler.ts';
import { refuse } from '../../gate/refusal.ts';
import { requireEngine, type Shell } from '../../shell.ts';
import { openLink } from '../links.ts';
import {
  requireConsent,
  requireForgetting,
  requireHostInclusion,
  requireKinds,
  requireNote,
  requirePicks,
  requirePreviewHost,
  requireRequest,
  requireResume,
  requireSuggestionAnswer,
  requireSuppressionId,
  requireWebTab,
} from './checks.ts';
import { checkWebAppLink } from './web-app-link.ts';

const EXPORT_CHOICE = {
  title: 'Choose a Cursor memories export',
  buttonLabel: 'Import',
  filters: [{ name: 'Cursor memories export', extensions: ['mdc', 'md'] }],
};

export function answerMemorySync(shell: Shell): Route[] {
  // A function, so that `requireEngine` runs when a request comes and not while the routes are
  // being built.
  const feryl = () => requireEngine(shell).memorySync.feryl;
  return routes(memorySync, {
    view: { from: 'manager', run: () => feryl().getView() },
    refresh: { from: 'manager', run: () => feryl().refresh() },
    listPlans: { from: 'manager', run: () => feryl().listPlans() },
    listSkills: { from: 'manager', run: () => feryl().listSkills() },
    listSuppressions: { from: 'manager', run: () => feryl().listSuppressions() },
    listAgents: { from: 'manager', run: () => feryl().listAgents() },
    listSuggestions: { from: 'manager', run: () => feryl().listSuggestions() },
    previewHost: reading(field('host', requirePreviewHost), (host) => feryl().previewHost(host)),
    openWeb: reading(field('tab', requireWebTab), async (tab) => openWebPage(shell, await feryl().webUrl(tab))),

    syncNow: { from: 'manager', changes: true, run: () => feryl().syncNow() },
    setHostIncluded: changing(requireHostInclusion, ({ host, included, includeGlobal }) =>
      feryl().setHostIncluded(host, included, includeGlobal),
    ),
    setItemPick: changing(requirePicks, ({ itemKeys, pick }) => feryl().setItemPick(itemKeys, pick)),
    resolveSuggestion: changing(requireSuggestionAnswer, (answer) => feryl().resolveSuggestion(answer)),
    setKinds: changing(requireKinds, (kinds) => feryl().setKindsEnabled(kinds)),
    addNote: changing(requireNote, (note) => feryl().addNote(note)),
    forget: changing(requireForgetting, (request) => feryl().forget(request)),
    removeSuppression: changing(field('id', requireSuppressionId), (id) => feryl().removeSuppression(id)),
    resume: changing(requireResume, (request) => feryl().resume(request)),
    setAgentsMdDelivery: changing(field('enabled', requireConsent), (consent) => feryl().setAgentsMdDelivery(consent)),
    importCursorExport: {
      from: 'manager',
      changes: true,
      // The picking comes first: a cancelled dialog answers null, and a file with the wrong ending
      // is refused, both without a call to the engine.
      async run() {
        const file = await chooseExport(shell);
        return file ? feryl().importCursorExport(file) : null;
      },
    },
  });
}

/**
 * The check is evaluated before `run` is called, so a refused request leaves the engine untouched.
 * As the arrow is not async, a refusal is thrown at once and does not come back as a rejected
 * promise.
 */
function reading<Request, Answer>(check: Check<Request>, run: (request: Request) => Promise<Answer>): Handler<Answer> {
  return { from: 'manager', takes: 1, run: ([request]) => run(check(request)) };
}

/**
 * The same handler as `reading` gives, apart from the `changes` mark, so the sender rule and the
 * check stay alike for both.
 */
function changing<Request, Answer>(check: Check<Request>, run: (request: Request) => Promise<Answer>): Handler<Answer> {
  return { ...reading(check, run), changes: true };
}

/**
 * Turns the check of one value into the check of a request that holds it: from `{ tab: 'skills'
 * }`, `field('tab', requireWebTab)` gives 'skills'. A missing field reaches the inner check as
 * undefined and is judged there.
 */
function field<Value>(name: string, check: Check<Value>): Check<Value> {
  return (request) => check(requireRequest(request)[name]);
}

async function openWebPage(shell: Shell, link: string) {
  // `URL.parse` gives null for an address it cannot read, and then the site alone is allowed.
  // Taking the origin drops any path, which the comparison in `checkWebAppLink` needs.
  const apiOrigin = URL.parse(await resolveApiBaseUrl())?.origin;
  // `siteUrl` goes in as it is and is compared with a link's origin, so it has to be a bare
  // origin: with a path or a closing slash it would match nothing.
  const origins = apiOrigin ? [buildSettings.siteUrl, apiOrigin] : [buildSettings.siteUrl];
  // The link comes from the engine and not from the page, yet it is checked all the same, because
  // `openLink` opens whatever it is given.
  return checkWebAppLink(link, origins) ? openLink(shell, link) : refuse('Refusing to open that link.');
}

async function chooseExport({ slots, desktop }: Shell): Promise<string | undefined> {
  const file = await desktop.dialogs.chooseFile(slots.requireMainWindow(), EXPORT_CHOICE);
  // The dialog's filter does not settle what comes back, so the ending is tested again, in any
  // case of letters. No file means the user cancelled, and that passes through without a refusal.
  return !file || /\.mdc?$/i.test(file) ? file : refuse(memoryFailures.notAnExport);
}
