/**
 * One edit of the same notes at a time, so that each builds on what the one before has stored. The main process and
 * every window have their own turns.
 */
export function createNotesTurns() {
  const turns = new Map<string, Promise<unknown>>();
  return function inNotesTurn<Result>(owner: string, edit: () => Promise<Result>): Promise<Result> {
    const turn = (turns.get(owner) ?? Promise.resolve()).then(edit, edit);
    turns.set(owner, turn);
    const leave = () => {
      if (turns.get(owner) === turn) turns.delete(owner);
    };
    turn.then(leave, leave);
    return turn;
  };
}
