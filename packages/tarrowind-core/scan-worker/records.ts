/**
 * What crosses between the app and the scan worker: a job, progress lines, a payload for the service and a result.
 * Paths are relative to the scanned folder, with "/" between names; lines count from 1.
 */

export type ScanTrigger = 'manual' | 'automatic' | 'retry';

export interface ScanJob {
  root: string;
  sourceId: string;
  projectId: string;
  displayName: string;
  payloadFile: string;
  resultFile: string;
  trigger: ScanTrigger;
  tarrowindVersion: string;
  git: { sha: string | null; branch: string | null };
}

export interface ScanProgress {
  type: 'progress';
  phase: 'discovering' | 'analyzing' | 'preparing' | 'uploading';
  message: string;
}

export interface ScanResult {
  duration_ms: number;
  components: number;
  functions: number;
  nodes: number;
  documents: ScanDocument[];
}

/** A document that the person may choose to sync. It stays on this computer until they do. */
export interface ScanDocument {
  path: string;
  title: string;
  size: number;
  preview: string;
  is_rule: boolean;
  component_slug: string | null;
}

export interface ScanPayload extends Scan {
  projectId: string;
  source_id: string;
  scan_meta: {
    commit_sha: string | null;
    branch: string | null;
    tool: 'vextal-tarrowind';
    trigger: ScanTrigger;
    duration_ms: number;
    tarrowind_version: string;
  };
}

export interface Scan {
  manifest: ScanManifest;
  componentFacts: ComponentFacts[];
  sqlSchema: SqlSchemaGraph;
}

export interface ScanManifest {
  components: ScanComponent[];
  functions: FunctionEntry[];
  proposals: MemoryProposal[];
  markdownDocs: MarkdownDoc[];
  signals: RepoSignals;
}

export interface ScanComponent {
  name: string;
  slug: string;
  /** "**" for the whole folder, else a folder followed by "/**". */
  path_pattern: string;
  purpose: string;
  tech_stack: string[];
}

export interface FunctionEntry {
  name: string;
  file_path: string;
  kind: 'api_route' | 'page' | 'hook' | 'function' | 'migration';
  /** Only on the routes of C# controllers. */
  route_path?: string | null;
  component_slug: string | null;
  excerpt: string;
  exports: string[];
}

export interface MemoryProposal {
  kind: 'memory';
  title: string;
  body: string;
  source: 'repo:readme';
}

export interface MarkdownDoc {
  path: string;
  title: string;
  content: string;
  is_rule: boolean;
  component_slug: string | null;
}

export interface RepoSignals {
  has_pnpm_workspace: boolean;
  has_turbo_repo: boolean;
  languages: string[];
  frameworks: string[];
  package_managers: string[];
  repo_name: string;
  component_count: number;
  readme_excerpt: string;
}

export type Analysis = { status: 'analyzed'; facts: CodeFacts } | { status: 'partial' | 'empty'; facts: null };

export type ComponentFacts = { slug: string } & Analysis & { analyzerName: string };

export interface ComponentAnalyzer {
  readonly name: string;
  /** Without the files in the folders of others. */
  analyzeComponent(folder: string, foldersOfOthers: readonly string[]): Promise<Analysis>;
}

export interface CodeFacts {
  calls: { callerFile: string; callerName: string; calleeFile: string; calleeName: string; line: number }[];
  imports: { importerFile: string; specifier: string; resolvedFile: string | null; external: boolean }[];
  tableRefs: TableRef[];
  busRefs: { callerFile: string; callerName: string; topic: string; direction: 'publish' | 'consume'; line: number }[];
}

export interface TableRef {
  callerFile: string;
  callerName: string;
  table: string;
  access: 'read' | 'write';
  accessKnown: boolean;
  via: 'from' | 'rpc';
  line: number;
}

export type SchemaObjectKind = 'table' | 'view' | 'procedure' | 'function';

export interface SqlSchemaGraph {
  nodes: SchemaNode[];
  edges: SchemaEdge[];
}

export type SchemaNode =
  | { kind: 'module'; identifier: string; filePath: string }
  | {
      kind: `db_${SchemaObjectKind}`;
      identifier: string;
      filePath: null;
      metadata: { defined_in_schema: true; object_kind: SchemaObjectKind };
    };

export interface SchemaEdge {
  src: SchemaNode;
  dst: SchemaNode;
  edgeKind: `defines_${SchemaObjectKind}`;
  evidence: { name: string; kind: SchemaObjectKind; schema_file: string };
}
