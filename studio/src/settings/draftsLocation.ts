/*
 * Runs the change of the drafts folder and reports its outcome in a notice: success comes with a
 * button that opens the new folder, while failure shows the error's text.
 */
import { notify } from '#studio/components/notice.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { changeDraftsDirectory } from '#studio/state/saving/projectFolder.ts';

/** Lets the author choose the folder in which new works are made. */
export async function changeDraftsLocation(t: TranslateFn): Promise<void> {
  try {
    const dir = await changeDraftsDirectory();
    // Null ends the call without any notice, neither success nor error.
    if (dir === null) return;
    notify('success', t('settings.drafts_location.changed', '已更改草稿保存位置：{dir}', { dir }), {
      action: { label: t('common.reveal_in_folder', '打开文件夹'), run: () => void showFolder(dir) },
    });
  } catch (error) {
    notify('error', errorText(error));
  }
}
