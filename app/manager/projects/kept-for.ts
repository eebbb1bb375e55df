/** State that belongs to one project or source: made at its first use, and kept while the screen reloads. */
export function keptFor<State>(make: (key: string) => State): (key: string) => State {
  const states = new Map<string, State>();
  return (key) => {
    const state = states.get(key) ?? make(key);
    states.set(key, state);
    return state;
  };
}
