const SETTLE_MS = 100;
const DOUBLE_CLICK_MS = 500;

const { messageBox } = globalThis;
const question = await messageBox.question();
const box = document.querySelector('main');

document.title = question.title;
document.body.dataset.type = question.type;
document.querySelector('#sign').replaceChildren(document.querySelector(`#sign .${question.type}`));
document.querySelector('#message').textContent = question.message;
document.querySelector('#detail').textContent = question.detail ?? '';

const buttons = question.buttons.map((label, index) => {
  const button = document.createElement('button');
  button.textContent = label;
  button.addEventListener('click', () => messageBox.answer(index));
  return button;
});
document.querySelector('#buttons').append(...buttons);
buttons[0].focus();

addEventListener('keydown', (event) => {
  // A key that is still held down from the window before answers nothing here.
  if (event.repeat && event.key === 'Enter') event.preventDefault();
  if (event.key === 'Escape') messageBox.answer(0);
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
  if (step) buttons[buttons.indexOf(document.activeElement) + step]?.focus();
});

const height = Math.ceil(box.getBoundingClientRect().bottom);
box.classList.add('fitted');
// Only a window that is in sight already tells how much of its height a title bar takes.
await messageBox.show(height + (question.isInSight ? outerHeight - innerHeight : 0));
// Any click before is the second half of a double click in the window before, from someone who has read nothing here.
setTimeout(() => box.classList.add('readable'), DOUBLE_CLICK_MS);

// Elsewhere, a title bar that counts toward the height can be measured only now that the window is shown.
await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
const titleBar = outerHeight - innerHeight;
if (titleBar > 0 && outerHeight === height) await messageBox.show(height + titleBar);
