import './progress.css';

/** A bar. `value` runs from 0 to 1; without it the bar only says that work goes on. */
export function Progress({ label, value }: { label: string; value?: number }) {
  return <progress class="progress" aria-label={label} value={value} />;
}

/** Turns beside words that say what is being waited for. */
export function Spinner() {
  return <span class="spinner" aria-hidden="true" />;
}
