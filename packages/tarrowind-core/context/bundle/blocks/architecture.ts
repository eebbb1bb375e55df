/*
 * Describes the component being worked in, with its neighbours, tables and functions, in a
 * Markdown form and a tagged form. Both read the same ArchitectureContext and leave out empty
 * groups through small list helpers. The Markdown form says more: edge kinds, table access, schema
 * paths and API calls appear there and not in the tagged form.
 */
import type { ApiCall, ArchitectureContext } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { container, emptyElement, oneLineElement } from './elements.ts';
import { around } from './text-helpers.ts';

export function renderArchitecture(architecture: ArchitectureContext): string[] {
  const { depends_on, depended_on_by, data, api_calls = [], functions, functions_truncated } = architecture;
  // Joining an empty list gives an empty string, so || supplies a general word. Kinds "imports"
  // and "calls" give "(imports/calls)", and none gives "(dependency)". Table access below works
  // alike.
  const dependencies = depends_on.map(
    ({ component, edge_kinds }) => `${component} (${edge_kinds.join('/') || 'dependency'})`,
  );
  const tables = data.map(
    ({ table, access, schema }) => `${table} (${access.join('+') || 'accesses'})${around(' — schema: ', schema?.path)}`,
  );
  const functionLines = functions.map(({ name, kind, purpose }) => `  - ${name} [${kind}]${around(' — ', purpose)}`);
  // Each helper returns an array that may be empty, so a missing group leaves no label behind. For
  // the functions, a "+" marks a cut list: 20 entries with functions_truncated set read "Functions
  // (20+):".
  return [
    `## ARCHITECTURE: ${architecture.component_name} — the component you're working in`,
    '# source: code graph (scanner-derived; no repo crawl needed)',
    '',
    ...listLine('Depends on: ', dependencies),
    ...listLine('Depended on by: ', componentsOf(depended_on_by)),
    ...listLine('Database: ', tables),
    ...paragraph('API calls (page → API → table):', api_calls.map(apiCallLine)),
    ...paragraph(`Functions (${functions.length}${functions_truncated ? '+' : ''}):`, functionLines),
    '',
  ];
}

export function renderTaggedArchitecture(architecture: ArchitectureContext): string[] {
  const tables = architecture.data.map(({ table }) => table);
  // A missing purpose becomes an empty string because emptyElement leaves out undefined
  // attributes, so the attribute is present on every function.
  const functions = architecture.functions.map(({ name, kind, purpose }) =>
    emptyElement(8, 'function', { name, kind, purpose: purpose ?? '' }),
  );
  const content = [
    ...listElement('depends_on', componentsOf(architecture.depends_on)),
    ...listElement('depended_on_by', componentsOf(architecture.depended_on_by)),
    ...listElement('tables', tables),
    ...(functions.length > 0 ? container(6, 'functions', functions) : []),
  ];
  return container(2, 'architecture', container(4, 'component', content, { name: architecture.component_name }));
}

function apiCallLine({ method, path, served_by: server }: ApiCall): string {
  // An unmatched call says so explicitly. For a matched one, the component and the tables are
  // optional parts, and an empty table list drops its arrow as well.
  const target = server
    ? ` → ${server.route}${around(' [', server.component, ']')}${around(' → ', server.tables.join(', '))}`
    : ' (no matching route found)';
  return `  - ${around('', method, ' ')}${path}${target}`;
}

function componentsOf(edges: { component: string }[]): string[] {
  return edges.map(({ component }) => component);
}

function listLine(label: string, entries: string[]): string[] {
  return entries.length > 0 ? [label + entries.join(', ')] : [];
}

function listElement(name: string, entries: string[]): string[] {
  return entries.length > 0 ? [oneLineElement(6, name, entries.join(', '))] : [];
}

/**
 * Puts a blank line before the heading, which sets the block apart from what precedes it.
 */
function paragraph(heading: string, lines: string[]): string[] {
  return lines.length > 0 ? ['', heading, ...lines] : [];
}
