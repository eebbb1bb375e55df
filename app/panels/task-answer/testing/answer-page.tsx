/** A bare page with one answer and a box to type in. `showAnswer` sets the answer. */
import { signal } from '@preact/signals';
import { mount } from '../../../windows/look/mount.ts';
import { Answer } from '../answer/Answer.tsx';

declare global {
  function showAnswer(text: string, finished: boolean): void;
}

const answer = signal({ text: '', finished: false });

globalThis.showAnswer = (text, finished) => {
  answer.value = { text, finished };
};

function AnswerPage() {
  return (
    <main class="stack">
      <textarea aria-label="Task" />
      {answer.value.text && <Answer {...answer.value} />}
    </main>
  );
}

mount(<AnswerPage />);
