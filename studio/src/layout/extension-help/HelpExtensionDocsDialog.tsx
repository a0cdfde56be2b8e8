/*
 * Shows the extension guides in a document window, with a navigation button for each document. The
 * current place is held here and is set both by the buttons and by the window's `onGo`, so the
 * marked button follows whichever way the reader moved.
 */
import { useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { type DocumentPlace, IN_APP_DOCS } from './documents.ts';
import { type DocumentDialogProps, DocumentWindow, NavigationButton } from './DocumentWindow.tsx';

export function HelpExtensionDocsDialog({ open, initialPlace, onCancel }: DocumentDialogProps) {
  const { t } = useLanguage();
  // `initialPlace` counts on the first render only; later changes of the prop do not move an
  // already mounted dialog.
  const [place, setPlace] = useState<DocumentPlace>(initialPlace ?? { doc: IN_APP_DOCS[0]! });
  const contentRef = useRef<HTMLDivElement>(null);
  if (!open) return null;
  const title = t('topbar.help.extension_docs', '扩展开发文档');
  return (
    <DocumentWindow {...{ title, place, contentRef }} onGo={setPlace} onClose={onCancel}>
      {IN_APP_DOCS.map((doc) => (
        <NavigationButton key={doc.id} isActive={doc === place.doc} onClick={() => setPlace({ doc })}>
          {doc.title.replaceAll('`', '')}
        </NavigationButton>
      ))}
    </DocumentWindow>
  );
}
