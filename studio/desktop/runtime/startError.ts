/** Keeps the studio from starting, and is for the user to mend: the message says in one line what is missing. */
export class StartError extends Error {
  override readonly name = 'StartError';
}
