// One scripted model with two faces: the hosted event stream, and a chat-completions endpoint for the local source. It refuses
// what real endpoints refuse.
import { setTimeout as pause } from 'node:timers/promises';
import { type Answer, type DevUser, type Routes } from './routes.ts';

export interface ScriptedReply {
  text?: string;
  thinking?: string;
  /** In arguments, "$scene.id" stands for that field of the latest tool result that has it. A text goes out as it is. */
  calls?: { name: string; arguments?: unknown }[];
  /**
   * Counts fall back to USAGE when left out. With those, a turn costs (1000 + 100) / 10,000 = 0.11
   * credits.
   */
  usage?: { promptTokens: number; completionTokens: number };
  finishReason?: string;
  /** Silence before the answer, and between its pieces. */
  pauseMs?: number;
  pieceMs?: number;
  /** The answer waits for it. */
  after?: Promise<unknown>;
  /** The stream ends after its text. */
  cutOff?: boolean;
  status?: number;
}

interface Call {
  id: string;
  function: { name: string; arguments: string };
}

/**
 * Both spellings of the call fields are read on either endpoint, the camel-case one first, so one
 * checker serves the two request formats.
 */
interface Message {
  role: string;
  content: string;
  toolCalls?: Call[];
  toolCallId?: string;
  tool_calls?: Call[];
  tool_call_id?: string;
  images?: { url?: string; ref?: string }[];
}

interface ChatRequest {
  modelKey?: string;
  messages?: Message[];
  tools?: { function: { name: string; parameters?: { type?: string } } }[];
}

const MODELS = [
  {
    modelKey: 'dev-vision',
    displayName: '本地后端 · 识图',
    imageInput: 'supported',
    isDefault: true,
    tier: 'flagship',
    supportsTools: true,
    pricing: { inputCreditsPerMillion: 100, outputCreditsPerMillion: 100 },
  },
  {
    modelKey: 'dev-text',
    displayName: '本地后端 · 纯文本',
    imageInput: 'unsupported',
    supportsTools: true,
    supportsThinking: false,
  },
  { modelKey: 'dev-light', displayName: '本地后端 · 轻量', imageInput: 'unsupported' },
];
const USAGE = { promptTokens: 1000, completionTokens: 100 };
const TOKENS_PER_CREDIT = 10_000;

const refused = (status: number, message: string, code = 'BAD_REQUEST'): Answer => ({
  status,
  body: { success: false, code, message },
});

/**
 * JSON.parse yields no undefined, so the answer depends on whether it throws. An empty string
 * throws, which makes a call with empty arguments a fault.
 */
function isJson(text: string): boolean {
  try {
    return JSON.parse(text) !== undefined;
  } catch {
    return false;
  }
}

/**
 * Walks the conversation once, keeping the ids of calls that still wait for a result, and returns
 * the first fault or undefined. With calls a and b followed by a result for a and then a user
 * message, b is reported as unanswered.
 */
function faultOf({ messages = [], tools = [] }: ChatRequest): string | undefined {
  const open = new Set<string | undefined>();
  // The extra message at the end has a role other than "tool", so calls left open by the last real
  // message are caught by the same check.
  for (const message of [...messages, { role: 'end', content: '' } as Message]) {
    if (message.role === 'tool') {
      // delete() returns false for an id that was not asked for and also for one already answered,
      // so a second result for the same call is refused too.
      if (!open.delete(message.toolCallId ?? message.tool_call_id)) return '工具结果没有紧跟它的调用';
    } else if (open.size > 0) return `工具调用没有结果：${[...open].join(', ')}`;
    for (const call of message.toolCalls ?? message.tool_calls ?? []) {
      const { name, arguments: args } = call.function;
      if (!/^[\w-]+$/.test(name)) return `工具名无效：${name}`;
      if (!isJson(args)) return `${name} 的参数不是 JSON`;
      open.add(call.id);
    }
  }
  // A tool without any parameters is caught here as well, since its missing type differs from
  // "object".
  const odd = tools.find((tool) => tool.function.parameters?.type !== 'object');
  return odd && `${odd.function.name} 的参数不是对象`;
}

/** Reads the chapter, adds a scene, and says so. */
function unscripted({ messages = [], tools = [] }: ChatRequest): ScriptedReply {
  const pieceMs = 10;
  if (!tools.some((tool) => tool.function.name === 'graph_createScene'))
    return { text: '好的，我来看看这个章节。', pieceMs };
  // Only what follows the last user message counts, so each new request starts the steps afresh.
  // Without a user message the index is -1 and just the last message is looked at.
  const since = messages.slice(messages.findLastIndex(({ role }) => role === 'user'));
  const replies: ScriptedReply[] = [
    { thinking: '先看看章节里已有什么。', calls: [{ name: 'graph_getChapter' }] },
    { calls: [{ name: 'graph_createScene', arguments: { label: '新的场景' } }] },
  ];
  // The number of tool results picks the step: 0 reads the chapter, 1 creates the scene, 2 or more
  // gives the closing text. Progress is thus read from the conversation and nothing has to be
  // reset.
  return {
    pieceMs,
    ...(replies[since.filter(({ role }) => role === 'tool').length] ?? { text: '已加入 **新的场景**。' }),
  };
}

/**
 * Searches tool results from newest to oldest and follows the dotted path in each. A result
 * lacking the field is passed over, so "scene.id" may come from an older one.
 */
function earlierResult(messages: Message[], path: string): unknown {
  for (const { role, content } of messages.toReversed()) {
    // Plain text and shortened results would make JSON.parse throw, so they are skipped first.
    if (role !== 'tool' || !/^[[{].*[\]}]$/s.test(content) || content.includes('…[truncated')) continue;
    let value: unknown = JSON.parse(content);
    for (const key of path.split('.')) value = (value as Record<string, unknown> | undefined)?.[key];
    if (value !== undefined) return value;
  }
  // Null keeps the key in the arguments, where JSON.stringify would drop an undefined value.
  return null;
}

/** Each event comes in two pieces, cut inside a character where it has a Chinese one. */
async function* eventStream(reply: ScriptedReply, toolCalls: unknown[]): AsyncGenerator<Uint8Array> {
  const { usage = USAGE, finishReason = 'stop' } = reply;
  // Splits into runs of up to three code points: "1234567" gives "123", "456", "7". The u flag
  // keeps surrogate pairs whole and the s flag lets line breaks through.
  const pieces = (name: string, text = '') =>
    (text.match(/.{1,3}/gsu) ?? []).map((piece) => [name, { text: piece }] as const);
  const costCredits = (usage.promptTokens + usage.completionTokens) / TOKENS_PER_CREDIT;
  // Key order is sending order, with "done" last. A cut-off reply loses all four events, not just
  // the last.
  const ending = { tool_calls: { toolCalls }, usage, credits: { usage, costCredits }, done: { finishReason } };
  const events = [...pieces('thinking', reply.thinking), ...pieces('delta', reply.text)];
  for (const [name, data] of [...events, ...(reply.cutOff ? [] : Object.entries(ending))]) {
    const bytes = Buffer.from(`event: ${name}\ndata: ${JSON.stringify(data)}\n\n`);
    // The cut falls after the first byte of the first non-ASCII character. In pure ASCII the
    // search gives -1 + 1 = 0, and the cut goes to byte 10, inside the event's name.
    const cut = bytes.findIndex((byte) => byte > 0x7f) + 1 || 10;
    yield bytes.subarray(0, cut);
    if (reply.pieceMs) await pause(reply.pieceMs);
    yield bytes.subarray(cut);
  }
}

/**
 * Both endpoints draw on the same queue of replies and the same call counter, so a scripted reply
 * goes to whichever is asked first.
 */
export function agentModel(user: DevUser) {
  let replies: ScriptedReply[] = [];
  let callCount = 0;
  // A picture sent once with its url may later be sent by ref alone, until forgetImages empties
  // this set.
  const heldImages = new Set<string | undefined>();
  // Replaces whatever is still queued. The copy keeps shift() from emptying the caller's array.
  const script = (next: ScriptedReply[]) => void (replies = [...next]);

  async function answer(request: ChatRequest, speak: (reply: ScriptedReply, toolCalls: unknown[]) => Answer) {
    // Checked before the queue is touched, so a malformed request doesn't use up a scripted reply.
    const fault = faultOf(request);
    if (fault) return refused(400, fault);
    // Taken before any waiting, so requests that overlap get different replies in order of
    // arrival.
    const reply = replies.shift() ?? unscripted(request);
    await reply.after;
    // An unreferenced timer doesn't keep the process alive.
    if (reply.pauseMs) await pause(reply.pauseMs, undefined, { ref: false });
    if (reply.status === 402) return refused(402, '积分不足', 'INSUFFICIENT_CREDITS');
    if (reply.status) return refused(reply.status, reply.text ?? '模型服务出错', 'MODEL_FAILED');
    // JSON.stringify calls this for nested values too. Only a string that starts with "$" is
    // replaced, and then as a whole.
    const fill = (_: string, value: unknown) =>
      typeof value === 'string' && value.startsWith('$')
        ? earlierResult(request.messages ?? [], value.slice(1))
        : value;
    // Arguments given as text may be invalid JSON on purpose; faultOf refuses them once they come
    // back in the history.
    const toolCalls = (reply.calls ?? []).map(({ name, arguments: args = {} }) => ({
      id: `call_${++callCount}`,
      type: 'function',
      function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args, fill) },
    }));
    return speak(reply, toolCalls);
  }

  const routes: Routes = {
    'POST /dev/agent-script': ({ json }) => {
      script(json as ScriptedReply[]);
      return { body: { success: true } };
    },
    'GET /api/agent/models': () => ({
      body: { success: true, data: MODELS, defaultModelKey: 'dev-vision', lightModelKey: 'dev-light' },
    }),
    'POST /api/creator/agent/chat': ({ json }) => {
      const request = (json ?? {}) as ChatRequest;
      const images = request.messages?.flatMap((message) => message.images ?? []) ?? [];
      if (images.length > 0 && (request.modelKey ?? 'dev-vision') !== 'dev-vision')
        return refused(400, '此模型不接受图片');
      // Runs before this request's own refs are added, so a ref can't vouch for itself.
      if (images.some(({ url, ref }) => !url && !heldImages.has(ref)))
        return refused(409, '图片已过期', 'IMAGE_REF_MISS');
      // Happens ahead of the conversation check in answer(), so the refs stay held even if that
      // refuses the request.
      for (const { ref } of images) heldImages.add(ref);
      return answer(request, (reply, toolCalls) => ({ stream: eventStream(reply, toolCalls) }));
    },
    'POST /v1/chat/completions': ({ json, headers }) => {
      if (!headers.authorization?.startsWith('Bearer ')) return refused(401, '缺少密钥');
      // The reply goes out in one body, so pieceMs and cutOff have no effect here, while the waits
      // and refusals in answer() still apply.
      return answer(json as ChatRequest, ({ text, thinking, usage = USAGE, finishReason = 'stop' }, toolCalls) => ({
        body: {
          choices: [
            {
              message: { content: text, reasoning_content: thinking, tool_calls: toolCalls },
              finish_reason: finishReason,
            },
          ],
          usage: { prompt_tokens: usage.promptTokens, completion_tokens: usage.completionTokens },
        },
      }));
    },
    'POST /api/creator/agent/settle': ({ json }) => {
      const { totalTokens: usage } = json as { totalTokens: { total: number } };
      const costCredits = usage.total / TOKENS_PER_CREDIT;
      // A cost equal to the balance is still accepted and leaves zero.
      if (costCredits > user.credits) return refused(402, '积分不足', 'INSUFFICIENT_CREDITS');
      user.credits -= costCredits;
      return { body: { success: true, credits: user.credits, costCredits, usage } };
    },
  };
  return { routes, script, forgetImages: () => heldImages.clear() };
}
