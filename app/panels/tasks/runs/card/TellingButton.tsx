import { useState } from 'preact/hooks';
import { bridge } from '../../../../manager/frame/bridge.ts';
import { Button } from '../../../../windows/look/controls/Button.tsx';

interface TellingButtonProps {
  label: string;
  /** For a screen reader, where several have the same label. */
  name?: string | undefined;
  done?: string;
  failed: string;
  work(): Promise<unknown>;
}

/** A button whose own label tells how its work ended. */
export function TellingButton({ label, name, done, failed, work }: TellingButtonProps) {
  const [outcome, setOutcome] = useState<string>();
  const run = () =>
    work().then(
      () => setOutcome(done),
      () => setOutcome(failed),
    );
  return (
    <Button size="small" aria-label={name && (outcome ? `${outcome}. ${name}` : name)} aria-live="polite" onClick={run}>
      {outcome ?? label}
    </Button>
  );
}

export function CopyButton({ text, ...labels }: { text: string; label: string; name?: string; done: string }) {
  return <TellingButton {...labels} failed="Copy failed · try again" work={() => bridge.nativeAgent.copyText(text)} />;
}
