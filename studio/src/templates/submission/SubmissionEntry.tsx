import { lazy, Suspense, useEffect, useState } from 'react';
import { useSignedInUserId, useTemplateEligibility } from '#studio/auth/template-service/eligibility.ts';
import { commandRegistry, menuRegistry } from '#studio/registries/index.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';

const TEMPLATE_SUBMISSION_MENU_ID = 'template.submit';

const Dialog = lazy(async () => ({ default: (await import('./SubmissionDialog.tsx')).TemplateSubmissionDialog }));

/** Offers the open work's submission in the file menu. The dialog belongs to one account and one work. */
export function TemplateSubmissionEntry() {
  const userId = useSignedInUserId();
  const { projectRoot } = useOpenWork();
  return userId && projectRoot ? <Entry key={`${userId} ${projectRoot}`} /> : null;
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
