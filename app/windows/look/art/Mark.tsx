import markAddress from '../../../assets/mark.svg';

/** The app's mark. It always stands beside the app's name, so it is not read out. */
export function Mark({ size = 28 }: { size?: number }) {
  return <img class="mark" src={markAddress} width={size} height={size} alt="" draggable={false} />;
}
