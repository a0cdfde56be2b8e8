/** Keeps the studio from starting until the user solves the problem, which the message names in one line. */
export class StartError extends Error {
  override readonly name = 'StartError';
}
