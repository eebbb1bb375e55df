import type { Scene } from '../conversation.ts';
import type { Play, Reply } from '../reply.ts';

/** Yields a reply with one call and gets that call's result; returns the last reply. */
export type Script = Generator<Reply, Reply, Record<string, unknown>>;

/** A play of several turns, written from top to bottom. It is run from its start for every request. */
export function scripted(script: (scene: Scene) => Script): Play {
  return (scene) => {
    const steps = script(scene);
    let step = steps.next({});
    for (const result of scene.results) if (!step.done) step = steps.next(result);
    return step.value;
  };
}

export function codingAction(input: object): Reply {
  return { calls: [{ name: 'coding_action', input }] };
}
