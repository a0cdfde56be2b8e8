import type { WebSocket } from 'ws';

/** One message of a page: "call", "post" or "window", and what belongs to it. */
export type PageMessage = [kind: string, ...rest: unknown[]];

/** Where a long text belongs that follows its call: an argument, or a member of one. */
type TextPlace = [argument: number, member?: string];

/** Hands on each message of a page once the long texts that follow it are there. */
export function readMessages(socket: WebSocket, take: (message: PageMessage) => void): void {
  let incomplete: { message: PageMessage; places: TextPlace[] } | undefined;
  socket.on('message', (data) => {
    // A message arrives as one buffer.
    const text = (data as Buffer).toString('utf8');
    if (incomplete) {
      putText(incomplete.message[3] as unknown[], incomplete.places.shift()!, text);
    } else {
      const message = JSON.parse(text) as PageMessage;
      incomplete = { message, places: message[0] === 'call' ? (message.pop() as TextPlace[]) : [] };
    }
    if (incomplete.places.length > 0) return;
    const { message } = incomplete;
    incomplete = undefined;
    take(message);
  });
}

function putText(args: unknown[], [argument, member]: TextPlace, text: string): void {
  if (member === undefined) args[argument] = text;
  else (args[argument] as Record<string, string>)[member] = text;
}
