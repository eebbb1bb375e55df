/*
 * Two stateless views for the loading of setup: one shows progress while it runs, the other
 * replaces it after a failure. The failure view's buttons hand over to setup.backToSignIn or
 * setup.initialize, so what follows depends on the shared setup object.
 */
import { Progress } from '../../look/feedback/Progress.tsx';
import { ActionButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { View } from '../frame/View.tsx';

export function LoadingView() {
  return (
    <View heading="Getting things ready" subtitle="Checking your account and connections…">
      <Progress label="Getting things ready" />
    </View>
  );
}

/**
 * It has no children, because the two buttons are all the user can act on.
 */
export function LoadFailureView() {
  const setup = useSetup();
  return (
    <View
      heading="Let’s get you connected"
      subtitle="We couldn’t load setup. Your existing connections are preserved."
      back={
        <ActionButton kind="quiet" does={() => setup.backToSignIn()}>
          Back to sign in
        </ActionButton>
      }
      onward={
        <ActionButton kind="primary" does={() => setup.initialize()}>
          Try again
        </ActionButton>
      }
    />
  );
}
