/*
 * Checks the graph records by changing one part of a valid sample at a time and listing the issues
 * expected. A case that lists none must be accepted, and `*` stands for whatever message the
 * schema gives. The samples build on each other, from artifact to node to graph to request, so a
 * change to an early one reaches the later suites.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { issuesOf } from '../../contracts/testing/issues.ts';
import { ContextGraph, GraphCompileRequest, GraphCompileResult } from './graph.ts';
import { bundle, digest, home, manifest, otherDigest, principal, time } from './testing/samples.ts';

const artifact = { version: 1, kind: 'skill', id: 's1', context_ref: home, revision: '1' };
const edge = { id: 'ab', type: 'grounds', from_node_id: 'a', to_node_id: 'b' };
const nodes = ['a', 'b'].map((id) => ({ id, artifact }));
const graph = { version: 1, id: 'g1', revision: '1', manifest, nodes, edges: [edge] };

// Node and edge ids are separate sets, so an edge may be called `a` like a node. Emptying the
// nodes reports both ends of the edge, not just the first.
describeRecord('ContextGraph', ContextGraph, graph, [
  [{ 'nodes.2': nodes[0] }, 'nodes.2.id: duplicate graph node id a'],
  [{ 'edges.1': edge }, 'edges.1.id: duplicate graph edge id ab'],
  [{ 'edges.0.id': 'a' }],
  [{ 'nodes.1.id': 'c' }, 'edges.0.to_node_id: unknown graph node b'],
  [{ nodes: [] }, 'edges.0.from_node_id: unknown graph node a', 'edges.0.to_node_id: unknown graph node b'],
  [{ 'nodes.0.position': { x: -2e9, y: 0.5 } }],
  [{ 'nodes.0.artifact.kind': 'thought' }, 'nodes.0.artifact.kind: *'],
]);

const request = { version: 1, request_id: 'q1', principal, graph };

describeRecord('GraphCompileRequest', GraphCompileRequest, request, [[{ max_tokens: 255 }, 'max_tokens: *']]);

test('the largest graph is refused, not thrown at, when each of its edges is wrong three times', () => {
  // One edge repeated 50,000 times with no nodes: the first gives two issues and each later one
  // three, 149,999 in all. Duplicates are reported before unknown ends, which fixes the first and
  // last issue expected below.
  const edges = Array.from({ length: 50_000 }, () => edge);
  const issues = issuesOf(GraphCompileRequest, { ...request, graph: { ...graph, nodes: [], edges } });
  expect(issues[0]).toBe('graph.edges.1.id: duplicate graph edge id ab');
  expect(issues.at(-1)).toBe('graph.edges.49999.to_node_id: unknown graph node b');
});

const result = {
  version: 1,
  compile_id: digest,
  graph_id: 'g1',
  graph_revision: '1',
  graph_hash: digest,
  manifest_hash: digest,
  compiled_at: time,
  artifacts: [{ node_id: 'a', artifact, status: 'stale' }],
  bundle,
};

// The hashes are compared just when a bundle is present, so the same mismatch passes once the
// bundle is removed.
describeRecord('GraphCompileResult', GraphCompileResult, result, [
  [{ manifest_hash: otherDigest }, 'bundle.manifest_hash: compiled bundle manifest_hash must match compile result'],
  [{ manifest_hash: otherDigest, bundle: undefined }],
]);
