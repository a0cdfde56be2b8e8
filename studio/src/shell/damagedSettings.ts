import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { ORIGINALS_NOTICE_MS } from '#studio/state/files/originals.ts';

/** Tells the author that damaged settings were reset, since works may be missing from the lists. */
export async function tellOfDamagedSettings(): Promise<void> {
  const copies = (await globalThis.vantoroDesktop?.takeDamagedSettings()) ?? [];
  if (copies.length === 0) return;
  const message = translate('shell.damaged_settings', '有设置文件已损坏，其中的内容已重置');
  const description = translate(
    'shell.damaged_settings_advice',
    '从列表里消失的作品仍在原来的文件夹，可用「打开工程」打开；扩展如已停用，请重新启用。损坏的文件保留在：{copies}',
    { copies: copies.join('\n') },
  );
  notify('warning', message, { description, duration: ORIGINALS_NOTICE_MS });
}
