/** Asks the author about web hosts from which the open work wants to load. The requests wait for the answer. */
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import type { WantedHost } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { ask } from '#studio/registries/ask.ts';
import { AUTHOR_ANSWER_MS } from '../../../desktop/bridge/mcp.ts';
import { openDocument, type OpenWork } from '../document/openWork.ts';

/** The hosts that the author has refused. When a work is opened again, the author is asked again. */
const refused = new WeakMap<OpenWork, Set<string>>();
let question: Promise<boolean> | undefined;

export function askAboutWebHosts(): void {
  const bridge = globalThis.vantoroDesktop;
  bridge?.onWebHostsWanted(async (wanted) => {
    const { work } = openDocument;
    const refusals = refused.get(work) ?? new Set<string>();
    refused.set(work, refusals);
    const open = wanted.filter(({ host }) => !refusals.has(host));
    question = open.length > 0 ? askFor(open, work) : undefined;
    const isAgreed = (await question) ?? false;
    question = undefined;
    if (!isAgreed) for (const { host } of open) refusals.add(host);
    const hosts = isAgreed ? open.map(({ host }) => host) : [];
    await bridge.answerWebHosts(hosts).catch((error: unknown) => notify('error', errorText(error)));
  });
}

export const isAskingForHosts = (): boolean => question !== undefined;

/** Resolves once the author has answered, or after `AUTHOR_ANSWER_MS`: outside clients wait only a little longer. */
export const webHostsAnswered = (): Promise<unknown> =>
  Promise.race([question, new Promise((resolve) => setTimeout(resolve, AUTHOR_ANSWER_MS))]);

/** Asks the author. Closing the work counts as a refusal. */
function askFor(wanted: WantedHost[], work: OpenWork): Promise<boolean> {
  const closing = new AbortController();
  const stopFollowing = openDocument.subscribe(() => openDocument.work !== work && closing.abort());
  const question = {
    title: translate('shell.web_hosts.title', '允许从网络加载吗？'),
    message: translate(
      'shell.web_hosts.message',
      '这部作品要访问下面的网站，网址里写的内容也会一起发给它们。只同意你认识的网站。之后可在「设置 · 数据与安全」撤回。',
    ),
    detail: wanted.map(({ host, address }) => (
      <span key={host} className="mt-1 block">
        <strong>{host}</strong>
        <code className="block truncate">{address}</code>
      </span>
    )),
    confirmLabel: translate('shell.web_hosts.allow', '允许这部作品访问'),
  };
  return ask(question, closing.signal).finally(stopFollowing);
}
