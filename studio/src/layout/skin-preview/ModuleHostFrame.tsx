import { type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { type ModuleAddress, type ModuleTarget, parseExtensionModuleToken, PREVIEW_EXIT_NOTICE } from '#core';
import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { registerPreviewHostBridge } from '#studio/core-api/previewHost.ts';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { usePlayerChords } from '#studio/layout/simulator/playerChords.ts';
import { resolveModulePlayerUrl } from '#studio/layout/simulator/playerPages.ts';
import { ModuleHostClient } from './moduleHostClient.ts';

export interface ModuleHostHandle {
  dispatchEscape: () => void;
}

interface ModuleHostFrameProps {
  ref: Ref<ModuleHostHandle>;
  snapshot: PloqSnapshot;
  address: ModuleAddress;
  /** Settings to show instead of those of the view's mount. */
  settings: Record<string, unknown> | undefined;
  projectRoot: string | null;
}

/** Shows one module of the player with the open work. Tool operations use the same page. */
export function ModuleHostFrame({ ref, snapshot, address, settings, projectRoot }: ModuleHostFrameProps) {
  const { t } = useLanguage();
  const frame = useRef<HTMLIFrameElement>(null);
  const client = useRef<ModuleHostClient>(null);
  /** How often the page has asked for the work. It does so whenever it loads. */
  const [asked, setAsked] = useState(0);
  const [isDrawn, setDrawn] = useState(false);
  // The module that the page shows. A tool operation may have mounted another than `address`.
  const [mounted, setMounted] = useState(address);
  usePlayerChords(frame);
  useImperativeHandle(ref, () => ({ dispatchEscape: () => client.current?.dispatchEscape() }), []);

  useEffect(() => {
    const element = frame.current!;
    const opened = new ModuleHostClient(element, projectRoot, {
      onReady: () => setAsked((times) => times + 1),
      onMount: setMounted,
      onDrawn: () => setDrawn(true),
    });
    client.current = opened;
    const unregister = registerPreviewHostBridge(opened);
    const tellExit = ({ source, data }: MessageEvent<{ type?: unknown } | null>) => {
      if (source !== element.contentWindow || data?.type !== PREVIEW_EXIT_NOTICE) return;
      notify('info', translate('starchart.viewport.exit_notice', '预览模式：已请求退出，不会执行真实退出'));
    };
    window.addEventListener('message', tellExit);
    return () => {
      window.removeEventListener('message', tellExit);
      unregister();
      opened.destroy();
    };
  }, [projectRoot]);

  // This effect comes first, since the page needs the story before the module that shows it.
  useEffect(() => {
    if (asked) client.current?.followStory(snapshot);
  }, [asked, snapshot]);
  const addressText = JSON.stringify(address);
  useEffect(() => {
    if (asked) client.current?.mountModule(JSON.parse(addressText) as ModuleAddress);
  }, [asked, addressText]);
  useEffect(() => {
    if (asked && settings) client.current?.updateModuleProps(JSON.parse(addressText) as ModuleAddress, settings);
  }, [asked, addressText, settings]);

  const token = parseExtensionModuleToken(mounted.module);
  return (
    <>
      {/* Tools that take screenshots read these attributes. */}
      <iframe
        ref={frame}
        title={`module-host-${mounted.module}`}
        src={resolveModulePlayerUrl('preview')}
        allow="autoplay; fullscreen"
        data-preview-pan-surface="true"
        data-preview-module={mounted.module}
        data-preview-extension-id={token?.extensionId ?? ''}
        data-preview-view-id={token?.viewId ?? ''}
        data-preview-target-kind={mounted.target.kind}
        data-preview-target-id={previewTargetId(mounted.target)}
        data-preview-ready={asked > 0}
      />
      {!isDrawn && <p role="status">{t('viewport.loading.module', '正在载入预览…')}</p>}
    </>
  );
}

function previewTargetId(target: ModuleTarget): string {
  if ('nodeId' in target) return target.nodeId;
  if ('bindingId' in target) return target.bindingId;
  return target.kind === 'chapter' ? String(target.chapterIndex) : '';
}
