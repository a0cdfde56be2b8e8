/** Runs `write`, which stores a text that the author has typed into a file. */
type HandWrite = (projectRoot: string, path: string, write: () => Promise<void>) => Promise<void>;

let run: HandWrite = (_projectRoot, _path, write) => write();

/** Sets the function that runs these writes. Tools write without it. */
export const followHandWrites = (follower: HandWrite): void => void (run = follower);
export const writeByHand: HandWrite = (...asked) => run(...asked);
