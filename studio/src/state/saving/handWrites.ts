/** Runs the write of a text that the author has typed into a file of the work. */
type HandWrite = (projectRoot: string, path: string, write: () => Promise<void>) => Promise<void>;

let run: HandWrite = (_projectRoot, _path, write) => write();

/** Sets the function that runs the author's own writes, but not a tool's. */
export const followHandWrites = (follower: HandWrite): void => void (run = follower);
export const writeByHand: HandWrite = (...asked) => run(...asked);
