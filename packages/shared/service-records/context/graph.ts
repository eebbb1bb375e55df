/** Context that a user arranges by hand, as artifacts linked over a manifest, and how it is compiled into a bundle. */
import { z } from 'zod';
import {
  BoundedId,
  BoundedUrl,
  CONTEXT_PROTOCOL_VERSION,
  ContextRef,
  closed,
  int,
  JsonObject,
  list,
  NamespacedId,
  OffsetTimestamp,
  refuse,
  repeatsIn,
  Sha256Digest,
  text,
} from '../../contracts/fields.ts';
import { ContextBundle } from './bundle.ts';
import { ContextManifest, ContextPrincipal } from './manifest.ts';

export const CONTEXT_ARTIFACT_KINDS = [
  'markdown',
  'document',
  'skill',
  'memory',
  'schema',
  'prompt',
  'source',
  'action',
  'agent',
] as const;

/**
 * A reference to an artifact, not its content. The revision is required and the content hash is
 * not, so a reader cannot count on having a hash to compare.
 */
export const ContextArtifactRef = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  kind: z.enum(CONTEXT_ARTIFACT_KINDS),
  id: BoundedId,
  context_ref: ContextRef,
  revision: text(1, 512),
  title: text(1, 1024).optional(),
  provider_id: NamespacedId.optional(),
  canonical_uri: BoundedUrl.optional(),
  content_hash: Sha256Digest.optional(),
  media_type: text(1, 256).optional(),
});
export type ContextArtifactRef = z.output<typeof ContextArtifactRef>;

export const GraphNode = closed({
  id: BoundedId,
  artifact: ContextArtifactRef,
  position: closed({ x: z.number(), y: z.number() }).optional(),
  collapsed: z.boolean().default(false),
  configuration: JsonObject.default({}),
});
export type GraphNode = z.output<typeof GraphNode>;

export const GRAPH_EDGE_TYPES = [
  'contains',
  'references',
  'grounds',
  'produces',
  'consumes',
  'invokes',
  'delegates_to',
  'depends_on',
  'supersedes',
  'answers',
  'decides',
] as const;

/**
 * The ends are plain ids here; whether they name real nodes can be checked only in `ContextGraph`,
 * which sees both lists.
 */
export const GraphEdge = closed({
  id: BoundedId,
  type: z.enum(GRAPH_EDGE_TYPES),
  from_node_id: BoundedId,
  to_node_id: BoundedId,
  label: text(1, 256).optional(),
  configuration: JsonObject.default({}),
});
export type GraphEdge = z.output<typeof GraphEdge>;

/**
 * Beyond the shape of its parts, a graph must have unique node ids, unique edge ids, and edges
 * whose two ends exist. Loops are not refused, so code that walks the edges must be ready for a
 * node that leads back to itself.
 */
export const ContextGraph = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  id: BoundedId,
  revision: text(1, 512),
  manifest: ContextManifest,
  nodes: list(GraphNode, 0, 10_000),
  edges: list(GraphEdge, 0, 50_000),
  metadata: JsonObject.default({}),
}).superRefine(({ nodes, edges }, context) => {
  // The issue is placed on the later entry: with ids `a`, `b`, `a` it is `nodes.2.id`, and the
  // first `a` stands.
  for (const [index, { id }] of repeatsIn(nodes, (node) => node.id)) {
    refuse(context, ['nodes', index, 'id'], `duplicate graph node id ${id}`);
  }
  for (const [index, { id }] of repeatsIn(edges, (edge) => edge.id)) {
    refuse(context, ['edges', index, 'id'], `duplicate graph edge id ${id}`);
  }
  // Built once as a set, because a full graph needs 100,000 lookups (two ends of 50,000 edges)
  // against up to 10,000 nodes.
  const nodeIds = new Set(nodes.map((node) => node.id));
  for (const [index, edge] of edges.entries()) {
    // Both ends are tested separately, so an edge with two unknown ends yields two issues, each on
    // its own field.
    for (const end of ['from_node_id', 'to_node_id'] as const) {
      if (!nodeIds.has(edge[end])) refuse(context, ['edges', index, end], `unknown graph node ${edge[end]}`);
    }
  }
});
export type ContextGraph = z.output<typeof ContextGraph>;

/**
 * The whole graph travels in the request, so its checks run again here and their issue paths begin
 * with `graph`. Omitted kinds and providers become empty lists, while an omitted `max_tokens`
 * stays undefined.
 */
export const GraphCompileRequest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  request_id: BoundedId,
  principal: ContextPrincipal,
  graph: ContextGraph,
  requested_kinds: list(NamespacedId, 0, 128).default([]),
  provider_ids: list(NamespacedId, 0, 64).default([]),
  max_tokens: int(256, 1_000_000).optional(),
});
export type GraphCompileRequest = z.output<typeof GraphCompileRequest>;

/**
 * Status is kept per node, so one unavailable or unauthorized artifact can be reported beside
 * others that are ready. A reason is optional whatever the status.
 */
const CompiledArtifact = closed({
  node_id: BoundedId,
  artifact: ContextArtifactRef,
  status: z.enum(['ready', 'stale', 'unavailable', 'unauthorized']),
  reason: text(1, 2048).optional(),
});

/**
 * A result may come without a bundle. When it has one, both must carry the same manifest hash, or
 * the bundle would answer for a different manifest than the result claims. Node ids are not
 * compared with a graph, since the result holds just the graph's id, revision and hash.
 */
export const GraphCompileResult = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  compile_id: Sha256Digest,
  graph_id: BoundedId,
  graph_revision: text(1, 512),
  graph_hash: Sha256Digest,
  manifest_hash: Sha256Digest,
  compiled_at: OffsetTimestamp,
  artifacts: list(CompiledArtifact),
  warnings: list(text(1, 2048), 0, 256).default([]),
  bundle: ContextBundle.optional(),
}).refine(({ bundle, manifest_hash }) => !bundle || bundle.manifest_hash === manifest_hash, {
  path: ['bundle', 'manifest_hash'],
  message: 'compiled bundle manifest_hash must match compile result',
});
export type GraphCompileResult = z.output<typeof GraphCompileResult>;
