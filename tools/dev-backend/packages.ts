// Packaged works, and the spoken and typed choices of their players and of the studio's simulator.
import type { DevBillingKey } from './billing.ts';
import { type Answer, type ApiCall, refused, type Routes } from './routes.ts';

export const packageRoutes = (keys: DevBillingKey[]): Routes => ({
  'POST /api/creator/packages/register': ({ json }) => {
    // The project key is built from the id of the billing key, and forPackages recognises it by
    // the same pattern; the two have to change together. Without a billing key the work gets null.
    const { packageName, billingKeyId } = json as Record<string, string | null>;
    if (packageName === 'com.vantoro.base') return refused('该包名已被占用');
    return { body: { success: true, projectKey: billingKeyId ? `project-key-of-${billingKeyId}` : null } };
  },
  'POST /api/creator/agent/match-intent': ({ json }) => chooseFirst(json),
  'POST /api/creator/agent/match-voice-intent': ({ json }) => chooseFirst(json, { transcription: '就走这边' }),
  'POST /api/creator/agent/expand-utterances': ({ json }) => {
    const { options } = json as { options: { id: string; text: string }[] };
    // Gives two phrasings per option, filed under its id: the text "向左" becomes "我想向左" and
    // "那就向左吧".
    const expansions = Object.fromEntries(options.map(({ id, text }) => [id, [`我想${text}`, `那就${text}吧`]]));
    return { body: { success: true, data: { expansions } } };
  },
  'POST /api/creator/agent/audio-upload-url': signUpload,
  'OPTIONS /api/player/*': () => ({ status: 204, headers: FOR_EVERY_PAGE }),
  'POST /api/player/match-intent': forPackages(keys, ({ json }) => chooseFirst(json)),
  'POST /api/player/match-voice-intent': forPackages(keys, ({ json }) =>
    chooseFirst(json, { transcription: '就走这边' }),
  ),
  'POST /api/player/audio-upload-url': forPackages(keys, signUpload),
  'OPTIONS /dev/recording': () => ({ status: 204, headers: FOR_EVERY_PAGE }),
  'PUT /dev/recording': () => ({ status: 204, headers: FOR_EVERY_PAGE }),
});

/** Recordings go from the page straight into the store. */
const FOR_EVERY_PAGE = {
  'access-control-allow-origin': '*',
  'access-control-allow-methods': 'PUT',
  'access-control-allow-headers': 'content-type, x-project-key, x-author-user-id',
};

/**
 * Upload and later reading share one address, built from the host the caller used, so it fits
 * whatever port the backend got. The PUT route there answers 204 and keeps no bytes.
 */
function signUpload({ headers: { host } }: ApiCall): Answer {
  const file = `http://${host}/dev/recording`;
  return { body: { success: true, data: { uploadUrl: file, fileUrl: file, objectKey: 'recording' } } };
}

/** A packaged work is signed in nowhere: it shows its project key, and pays from that key's wallet. */
function forPackages(keys: DevBillingKey[], route: (call: ApiCall) => Answer): (call: ApiCall) => Answer {
  // The key is looked up at each call rather than once, so a wallet that is filled or emptied in
  // between counts from the next call on.
  return (call) => {
    const key = keys.find(({ id }) => call.headers['x-project-key'] === `project-key-of-${id}`);
    const refusal = { success: false, code: key ? 'INSUFFICIENT_CREDITS' : 'INVALID_PROJECT_KEY' };
    // An unknown key gets 401, a known one with an empty wallet 402, and only a funded one reaches
    // the route.
    const answer = key?.walletCredits ? route(call) : { status: key ? 402 : 401, body: refusal };
    // Refusals carry the cross-origin headers too; without them a page on another origin could not
    // read the code. They replace any headers of the route's own.
    return { ...answer, headers: FOR_EVERY_PAGE };
  };
}

/** Whatever a player says means the first of the offered ways. */
function chooseFirst(question: unknown, heard?: { transcription: string }): Answer {
  // With no candidates first is undefined, and optionId becomes null instead of throwing.
  const [first] = (question as { candidates: { id: string }[] }).candidates;
  const verdict = { optionId: first?.id ?? null, confidence: 0.9, reason: '本地后端总选第一项', modelKey: 'dev-model' };
  return { body: { success: true, data: { ...verdict, ...heard } } };
}
