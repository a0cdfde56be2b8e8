/** Runs the write of a text that the author has typed into a file of the work. */
type HandWrite = (projectRoot: string, path: string, write: () => Promise<void>) => Promise<void>;

let run: HandWrite = (_projectRoot, _path, write) => write();

/** Wraps the author's writes, so that they can be told from a tool's writes in the same folder. */
export const followHandWrites = (follower: HandWrite): void => void (run = follower);
export const writeByHand: HandWrite = (...asked) => run(...asked);
