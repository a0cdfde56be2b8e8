import { lazy, Suspense, useEffect, useState } from 'react';
import { useSignedInUserId, useTemplateEligibility } from '#studio/auth/template-service/eligibility.ts';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { commandRegistry, menuRegistry } from '#studio/registries/registries.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { useShortcut } from '#studio/state/shortcuts/ShortcutProvider.tsx';

const TEMPLATE_SUBMISSION_MENU_ID = 'template.submit';

const Dialog = lazy(async () => ({ default: (await import('./SubmissionDialog.tsx')).TemplateSubmissionDialog }));

/** Adds the submission of the open work to the file menu. Another account or work gets a new dialog. */
export function TemplateSubmissionEntry() {
  const userId = useSignedInUserId();
  const { projectRoot } = useOpenWork();
  useShortcut('project.publish', saveToServer);
  return userId && projectRoot ? <Entry key={`${userId} ${projectRoot}`} /> : null;
}

/**
 * Handles the shortcut "save to server". A work can be uploaded only as a template submission, so this opens the dialog
 * or says what is missing.
 */
function saveToServer(): void {
  if (commandRegistry.get(TEMPLATE_SUBMISSION_MENU_ID))
    return void commandRegistry.execute(TEMPLATE_SUBMISSION_MENU_ID, {});
  const text = '作品保存在本机。要上传到服务器，请登录有投稿资格的账号后使用「投稿到模版」。';
  notify('info', translate('templateSubmission.notOffered', text), { id: TEMPLATE_SUBMISSION_MENU_ID });
}

function Entry() {
  const { eligible } = useTemplateEligibility();
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => {
    if (!eligible) return undefined;
    const id = TEMPLATE_SUBMISSION_MENU_ID;
    commandRegistry.register({ id, run: () => setIsOpen(true) });
    menuRegistry.register({
      id,
      menuId: 'file',
      order: 100,
      commandId: id,
      getLabel: (t) => t('templateSubmission.title', '投稿到模版'),
    });
    return () => {
      menuRegistry.unregister(id);
      commandRegistry.unregister(id);
    };
  }, [eligible]);
  return <Suspense>{isOpen && <Dialog onClose={() => setIsOpen(false)} />}</Suspense>;
}
