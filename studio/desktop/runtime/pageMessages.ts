import type { WebSocket } from 'ws';

/** One message of a page: "call", "post" or "window", and what belongs to it. */
export type PageMessage = [kind: string, ...rest: unknown[]];

/** The place of a long text that was sent ahead of its call: an argument, or a member of one. */
type TextPlace = [argument: number, member?: string];

/** Passes on each message of a page. Long texts arrive ahead of their call and are put back into it. */
export function readMessages(socket: WebSocket, take: (message: PageMessage) => void): void {
  let texts: string[] = [];
  let parts: Buffer[] = [];
  socket.on('message', (data: Buffer, isBinary) => {
    if (isBinary) {
      if (data.length > 0) parts.push(data);
      else {
        texts.push(Buffer.concat(parts).toString('utf8'));
        parts = [];
      }
      return;
    }
    const message = JSON.parse(data.toString('utf8')) as PageMessage;
    if (message[0] === 'call' && texts.length > 0) {
      putTexts(message[3] as unknown[], message[5] as TextPlace[], texts);
      texts = [];
    }
    take(message);
  });
}

function putTexts(args: unknown[], places: TextPlace[], texts: string[]): void {
  for (const [index, [argument, member]] of places.entries()) {
    if (member === undefined) args[argument] = texts[index];
    else (args[argument] as Record<string, unknown>)[member] = texts[index];
  }
}
