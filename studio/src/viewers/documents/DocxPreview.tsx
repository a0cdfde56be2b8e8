import { FileText } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { FileTooLargeError, readBounded } from '#studio/state/files/boundedRead.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import {
  LocateButton,
  type ProjectFileProps,
  RefreshButton,
  TooLarge,
  ViewerBar,
  ViewerFailure,
  ViewerLoading,
} from '../viewerParts.tsx';
import { renderDocx } from './renderDocx.ts';

export function DocxPreview(file: ProjectFileProps) {
  const [refreshes, setRefreshes] = useState(0);
  const refresh = () => setRefreshes(refreshes + 1);
  return (
    <div className="viewer">
      <ViewerBar icon={<FileText />} relativePath={file.relativePath} badge="DOCX">
        <RefreshButton onClick={refresh} />
        <LocateButton {...file} />
      </ViewerBar>
      <Pages key={`${file.projectRoot}/${file.relativePath}:${refreshes}`} {...file} onRetry={refresh} />
    </div>
  );
}

/** Reads and draws the file once. For another file or a refresh, the `key` changes. */
function Pages({ onRetry, ...file }: ProjectFileProps & { onRetry: () => void }) {
  const { t } = useLanguage();
  const url = toProjectFileUrl(file.projectRoot, file.relativePath);
  const area = useRef<HTMLDivElement>(null);
  const [outcome, setOutcome] = useState<{ error?: unknown } | null>(null);

  useEffect(() => {
    const reading = new AbortController();
    const fitting = new ResizeObserver(([entry]) => fitToWidth(entry!.target));
    const show = async () => {
      const pages = await renderDocx(await readBounded(url, reading.signal));
      reading.signal.throwIfAborted();
      // The shadow root keeps the document's styles out of the studio. They can still change the host through `:host`,
      // so the host is an element of its own.
      const host = document.createElement('div');
      host.attachShadow({ mode: 'open' }).append(pages);
      area.current!.append(host);
      fitting.observe(area.current!);
      setOutcome({});
    };
    show().catch((error: unknown) => reading.signal.aborted || setOutcome({ error }));
    return () => {
      reading.abort();
      fitting.disconnect();
    };
  }, [url]);

  const error = outcome?.error;
  if (error instanceof FileTooLargeError) return <TooLarge {...file} message={error.message} />;
  if (error) {
    const title = t('viewport.preview.docx_error', '文档解析失败');
    return <ViewerFailure title={title} detail={errorText(error)} onRetry={onRetry} />;
  }
  return (
    <>
      {!outcome && <ViewerLoading>{t('viewport.preview.docx_loading', '正在解析并渲染 Word 文档…')}</ViewerLoading>}
      <div ref={area} className="viewer-document" hidden={!outcome} />
    </>
  );
}

const LEAST_ZOOM = 0.5;

/** Shrinks pages that are wider than the tab, so that whole lines can be read. */
function fitToWidth(area: Element): void {
  const pages = area.firstElementChild!.shadowRoot!.firstElementChild as HTMLElement;
  pages.style.zoom = '1';
  pages.style.zoom = String(Math.min(1, Math.max(LEAST_ZOOM, area.clientWidth / area.scrollWidth)));
}
