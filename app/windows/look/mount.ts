import { type ComponentChild, render } from 'preact';
import { keepTypingPlain } from './plain-typing.ts';
import './tokens.css';
import './base.css';

/** Draws a window's page, with the colours and base styles that all windows share. */
export function mount(page: ComponentChild): void {
  keepTypingPlain();
  render(page, document.body);
}
