/*
 * Reads the previewed path and an optional remote address from the view state, chooses a viewer
 * kind from them and renders that viewer, or a placeholder if no project is open or nothing is
 * selected. The voice, animation, document and code viewers are lazy modules, so a `Suspense`
 * fallback covers their loading. Pictures, video, audio and unsupported kinds are wrapped in a
 * shared frame with buttons instead. Beside this, files of the project are checked for existence,
 * and a missing one ends the preview.
 */
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { projectFileRewrites } from '#studio/state/saving/projectFileUrl.ts';
import { ArrowLeft, Download, Eye, Film, Pencil, X } from 'lucide-react';
import { lazy, type ReactNode, Suspense, useEffect } from 'react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { getCloudDraftManifest } from '#studio/state/downloads/cloudDrafts.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { normalizePath } from '#studio/state/files/renamedPaths.ts';
import { editImageAsset } from '#studio/state/view/mediaEdit.ts';
import { givePreviewUp, missingFileText, resetPreview } from '#studio/state/view/preview.ts';
import { setView, useView } from '#studio/state/view/viewState.ts';
import { chooseViewer, type ViewerKind } from './chooseViewer.ts';
import { MediaPreview } from './MediaPreview.tsx';
import { BarButton, type ProjectFileProps, ViewerBar, ViewerLoading } from './viewerParts.tsx';

/**
 * `lazy` expects a module with a default export, so each import maps its named component to
 * `default`. These belong at module level: a lazy component created during a render would be a new
 * type each time and lose its state.
 */
const VoiceAnalysisPreview = lazy(async () => ({
  default: (await import('./voice/VoiceAnalysisPreview.tsx')).VoiceAnalysisPreview,
}));
const AnimationPreview = lazy(async () => ({
  default: (await import('./animation/AnimationPreview.tsx')).AnimationPreview,
}));
const DocxPreview = lazy(async () => ({ default: (await import('./documents/DocxPreview.tsx')).DocxPreview }));
const PdfPreview = lazy(async () => ({ default: (await import('./documents/PdfPreview.tsx')).PdfPreview }));
const CodeEditorPanel = lazy(async () => ({ default: (await import('./code/CodeEditorPanel.tsx')).CodeEditorPanel }));

/**
 * Fallback texts for the kinds that have a lazy module here. The other kinds have no entry, since
 * they are rendered from modules imported directly.
 */
const LOADING_TEXTS: Partial<Record<ViewerKind, string>> = {
  voice: '正在加载语音调试模块...',
  animation: '正在加载动效引擎...',
  docx: '正在加载文档渲染器...',
  pdf: '正在加载 PDF 渲染器...',
  code: '正在加载代码编辑器...',
};

const backToBlueprint = () => setView({ forceViewportTab: 'blueprint' });

/** The preview tab: one file of the project, or a remote one, in the viewer for its kind. */
export function ResourcePreviewPanel() {
  const { t } = useLanguage();
  const { projectRoot } = useOpenWork();
  const relativePath = useView((view) => view.previewAsset);
  const remoteUrl = useView((view) => view.previewUrl);
  // Stands before the early return, because hooks must run in the same order on each render. A
  // remote file passes null, which switches the check off.
  useExistenceCheck(projectRoot, remoteUrl ? null : relativePath);
  if (!projectRoot || !relativePath) return <NothingPreviewed />;
  // The kind is also the key of the boundary below. A change of kind therefore discards the whole
  // subtree with its state, while two files of one kind share it.
  const kind = chooseViewer(relativePath, remoteUrl !== null);
  return (
    <ViewBoundary key={kind}>
      <Suspense fallback={<ViewerLoading>{t(`viewer.loading_${kind}`, LOADING_TEXTS[kind])}</ViewerLoading>}>
        <Viewer {...{ kind, projectRoot, relativePath, remoteUrl }} />
      </Suspense>
    </ViewBoundary>
  );
}

function Viewer({ kind, remoteUrl, ...file }: ProjectFileProps & { kind: ViewerKind; remoteUrl: string | null }) {
  const { t } = useLanguage();
  const { projectRoot, relativePath } = file;
  // The result isn't used. The subscription renders this component again when the store changes,
  // so the address below is computed anew. If it differs then, viewers with `key={url}` are
  // mounted afresh.
  useSignalStore(projectFileRewrites);
  const url = remoteUrl ?? projectAssetUrl(projectRoot, relativePath);
  if (kind === 'voice') return <VoiceAnalysisPreview key={url} {...file} />;
  if (kind === 'animation') return <AnimationPreview key={url} {...file} url={url} isRemote={remoteUrl !== null} />;
  // The document and code viewers have no key, so they stay mounted when another file of the same
  // kind is chosen and have to react to changed props themselves.
  if (kind === 'docx') return <DocxPreview {...file} />;
  if (kind === 'pdf') return <PdfPreview {...file} />;
  if (kind === 'code') return <CodeEditorPanel {...file} />;
  return (
    <MediaFrame relativePath={relativePath} isEditable={kind === 'image' && remoteUrl === null}>
      {kind === 'unsupported' ? (
        <p className="viewport-placeholder">
          {t('viewport.preview.unsupported', '「{name}」暂不支持预览', { name: fileNameOf(relativePath) })}
        </p>
      ) : (
        <MediaPreview key={url} {...{ kind, url, relativePath }} onError={givePreviewUp} />
      )}
    </MediaFrame>
  );
}

/** Closes the preview of a missing file. Files of a cloud draft may not be downloaded yet, so they aren't checked. */
function useExistenceCheck(projectRoot: string | null, relativePath: string | null): void {
  useEffect(() => {
    if (!projectRoot || !relativePath) return undefined;
    const path = normalizePath(relativePath);
    // Without a manifest the empty object matches nothing, and the check goes on. `Object.hasOwn`
    // ignores inherited names, so a file called `constructor` isn't taken for an asset of the
    // draft.
    if (Object.hasOwn(getCloudDraftManifest(projectRoot)?.assets ?? {}, path)) return undefined;
    // The answer may arrive after another file was chosen. Clean-up clears this flag, so a late
    // "missing" can't close the new preview.
    let isShown = true;
    // If `vantoroDesktop` is absent, the optional chain ends at once, `catch` and `then` included,
    // and no check is made.
    void globalThis.vantoroDesktop?.project
      .pathExists(`${projectRoot}/${path}`)
      // If the check itself fails, the viewer opens the file and reports its own error.
      .catch(() => true)
      .then((exists) => isShown && !exists && givePreviewUp(missingFileText()));
    return () => {
      isShown = false;
    };
  }, [projectRoot, relativePath]);
}

interface MediaFrameProps {
  relativePath: string;
  /**
   * Shows the edit button. It is true just for an image of the project, as `editImageAsset` is
   * given a path and no remote address.
   */
  isEditable: boolean;
  children: ReactNode;
}

function MediaFrame({ relativePath, isEditable, children }: MediaFrameProps) {
  const { t } = useLanguage();
  // Either a function to run on click or nothing. The download button appears just while one is
  // set.
  const download = useView((view) => view.previewDownload);
  return (
    <div className="viewer">
      <ViewerBar icon={<Eye />} relativePath={relativePath}>
        {isEditable && (
          <BarButton title={t('viewport.preview.edit_image', '编辑图片')} onClick={() => editImageAsset(relativePath)}>
            <Pencil />
            {t('viewport.preview.edit', '编辑')}
          </BarButton>
        )}
        {download && (
          <BarButton title={t('viewport.preview.download', '下载到工程素材')} onClick={download}>
            <Download />
            {t('viewport.preview.download_short', '下载')}
          </BarButton>
        )}
        <BarButton title={t('viewport.preview.back_to_blueprint', '返回蓝图视图')} onClick={backToBlueprint}>
          <ArrowLeft />
          {t('viewport.tab.blueprint', '蓝图')}
        </BarButton>
        <BarButton title={t('viewport.preview.close_preview', '关闭预览')} onClick={resetPreview}>
          <X />
          {t('common.close', '关闭')}
        </BarButton>
      </ViewerBar>
      {children}
    </div>
  );
}

function NothingPreviewed() {
  const { t } = useLanguage();
  return (
    <div className="viewport-placeholder">
      <Film size={28} strokeWidth={1.5} />
      <p>{t('viewport.preview.empty', '在资源池里点击视频 / 音频 / 图片 / 动效 / 文档 / 代码文件即可预览与编辑')}</p>
      <StudioButton className="mt-3" onClick={backToBlueprint}>
        <ArrowLeft />
        {t('viewport.preview.back_to_blueprint', '返回蓝图视图')}
      </StudioButton>
    </div>
  );
}
