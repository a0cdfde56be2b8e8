/*
 * Provides the window that the extension help dialogs share, with navigation on the left, a
 * Markdown document on the right, and a button that copies the document's path. The dialog around
 * it owns the current place and changes it through onGo. Clicks on links are caught in one
 * handler, which moves within this dialog, switches to the other help dialog, or opens a new
 * window. A new place then makes the text scroll to its heading.
 */
import { Check, Copy } from 'lucide-react';
import { type MouseEvent, type ReactNode, type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { MarkdownViewer } from '#studio/components/markdown/MarkdownViewer.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import {
  API_REFERENCE_DOC,
  documentPath,
  type DocumentPlace,
  type ExtensionSdkDoc,
  resolveDocumentLink,
} from './documents.ts';

export interface DocumentDialogProps {
  open: boolean;
  /** Where to start, if a link in the other help dialog has led here. */
  initialPlace?: DocumentPlace;
  onCancel: () => void;
}

interface DocumentWindowProps {
  title: string;
  place: DocumentPlace;
  /** The area that scrolls. */
  contentRef: RefObject<HTMLDivElement | null>;
  /** The navigation. */
  children: ReactNode;
  /**
   * Called only for places that this dialog can show itself; a link to the other dialog's
   * documents closes this one instead.
   */
  onGo: (place: DocumentPlace) => void;
  onClose: () => void;
}

/**
 * The API reference has a dialog of its own, and other documents share the second. The comparison
 * is by identity, so a copy of the reference would be sent to the wrong dialog.
 */
const dialogOf = (doc: ExtensionSdkDoc) =>
  doc === API_REFERENCE_DOC ? 'builtin.dialog.extensionApiReference' : 'builtin.dialog.helpExtensionDocs';

export function DocumentWindow({ title, place, contentRef, children, onGo, onClose }: DocumentWindowProps) {
  // Sits on the whole layout, so it gets clicks from both the navigation and the text. The search
  // for the closest link also covers a click on an element inside one, such as code in a link's
  // text.
  const followLink = (event: MouseEvent) => {
    const href = (event.target as Element).closest('a')?.getAttribute('href');
    if (!href) return;
    // A followed link would replace the studio's own page.
    event.preventDefault();
    // Resolved against the current document, since a link may be relative to it. What isn't a
    // known document opens in a new window.
    const target = resolveDocumentLink(href, place.doc);
    if (!target) return void window.open(href, '_blank', 'noreferrer');
    const dialog = dialogOf(target.doc);
    if (dialog === dialogOf(place.doc)) return onGo(target);
    // Closes this dialog before opening the other, so the two don't lie on top of each other.
    onClose();
    dialogRegistry.open(dialog, { initialPlace: target }, { id: dialog });
  };
  return (
    <DialogWindow
      title={title}
      titleExtra={<CopyPathButton doc={place.doc} />}
      width={960}
      height="min(720px, 86vh)"
      bodyScroll={false}
      className="settings-window extension-help"
      onClose={onClose}
    >
      <div className="settings-layout" role="presentation" onClick={followLink}>
        <nav className="settings-nav">{children}</nav>
        <DocumentText place={place} contentRef={contentRef} />
      </div>
    </DialogWindow>
  );
}

function DocumentText({ place, contentRef }: Pick<DocumentWindowProps, 'place' | 'contentRef'>) {
  // Runs before the browser paints, so the new text doesn't flash at the old scroll position.
  // Escaping is needed because an anchor such as "2-setup" isn't a valid selector by itself.
  // Without an anchor or a matching heading, the text starts at the top.
  useLayoutEffect(() => {
    const heading = place.anchor && contentRef.current?.querySelector(`#${CSS.escape(place.anchor)}`);
    if (heading) heading.scrollIntoView();
    else contentRef.current?.scrollTo(0, 0);
  }, [place, contentRef]);
  return (
    <div ref={contentRef} className="settings-content">
      <MarkdownViewer content={place.doc.content} isDocument />
    </div>
  );
}

function CopyPathButton({ doc }: { doc: ExtensionSdkDoc }) {
  const { t } = useLanguage();
  const [folder, setFolder] = useState<string>();
  // Without the desktop bridge the whole chain is skipped and the folder stays undefined. The void
  // keeps the promise from being returned, as React would take it for a cleanup function.
  useEffect(() => void globalThis.vantoroDesktop?.getExtensionSdkDocsRoot().then(setFolder), []);
  const { copiedKey, copyText } = useCopyFeedback(1500);
  const path = documentPath(doc, folder);
  // Compared by document, so the copied mark doesn't carry over when the user moves to another
  // one.
  const isCopied = copiedKey === doc.id;
  const label = t('topbar.help.copy_path', '复制文档地址');
  return (
    <StudioButton variant="ghost" size="compact" title={path} aria-label={label} onClick={() => copyText(path, doc.id)}>
      {isCopied ? <Check /> : <Copy />}
      {isCopied ? t('topbar.help.copied', '已复制') : label}
    </StudioButton>
  );
}

export function NavigationButton(props: { isActive: boolean; onClick: () => void; children: ReactNode }) {
  // isActive is taken out because the remaining props go straight to the DOM button, which has no
  // such attribute.
  const { isActive, ...rest } = props;
  return (
    <button
      {...rest}
      type="button"
      className={isActive ? 'settings-nav-item is-active' : 'settings-nav-item'}
      aria-current={isActive ? 'page' : undefined}
    />
  );
}
