import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';

/** A refusal in fixed words, as for what none of our pages asks. Of all other failures a window gets only the sentence. */
export class FixedRefusal extends Failure {
  constructor(words: string) {
    super(UNEXPLAINED, words);
  }
}

export function refuse(words: string): never {
  throw new FixedRefusal(words);
}
