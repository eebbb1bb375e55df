import { groupsOf } from './fingerprint-text.ts';

/** In groups of four, with the digits in colour so that 0 and 1 are not taken for letters. A copy has no gaps. */
export function Fingerprint({ text }: { text: string }) {
  return (
    <code class="fingerprint" translate={false}>
      {groupsOf(text).map((group, place) => (
        <span key={place}>
          {group.split(/(\d+)/).map((run, index) => (index % 2 ? <b key={index}>{run}</b> : run))}
        </span>
      ))}
    </code>
  );
}
