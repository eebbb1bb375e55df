import { type ComponentChild, render } from 'preact';
import { keepDoubleClicksTogether } from './double-clicks.ts';
import { keepTypingPlain } from './plain-typing.ts';
import './tokens.css';
import './base.css';

/** Draws a window's page, with the colours, base styles and habits that all windows share. */
export function mount(page: ComponentChild): void {
  keepTypingPlain();
  keepDoubleClicksTogether();
  render(page, document.body);
}
