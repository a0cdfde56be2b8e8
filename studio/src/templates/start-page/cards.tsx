/*
 * Draws the cards of the start page in two layers. `WelcomeContentCard` takes texts, a picture and
 * slots for buttons, and becomes one large button if it gets an `openAction`. `WelcomeProjectCard`
 * fills it for a recent work: it chooses the metadata line from the opening, cloud and
 * reachability states and lays the remove button on top. The cloud state is read during rendering
 * from a store outside React, and a subscription renders the card again when that store reports a
 * change.
 */
import clsx from 'clsx';
import { Clapperboard, Cloud, LoaderCircle, type LucideIcon, Trash2 } from 'lucide-react';
import { type MouseEvent, type ReactElement, type ReactNode, useEffect, useId, useReducer, useState } from 'react';
import { IconButton } from '#studio/components/StudioButton.tsx';
import type { Lang } from '#studio/i18n/dictionaries.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { RecentProject } from '#studio/platform/desktopBridge.ts';
import {
  getCloudDraftManifest,
  listPendingCloudAssets,
  subscribeCloudDraftManifests,
} from '#studio/state/downloads/cloudDrafts.ts';

interface PosterProps {
  coverUrl?: string;
  fallbackIcon?: LucideIcon;
}

/**
 * Shows the icon if there is no address or if the picture could not be loaded. `failed` is not set
 * back in here, so a new address needs a new instance.
 */
function PosterImage({ coverUrl, fallbackIcon: Icon = Clapperboard }: PosterProps) {
  const [failed, setFailed] = useState(false);
  return (
    <div
      aria-hidden
      className="relative flex aspect-video w-full flex-none items-center justify-center overflow-hidden bg-linear-to-br from-raised to-field"
    >
      {coverUrl && !failed ? (
        <img
          src={coverUrl}
          alt=""
          draggable={false}
          className="absolute inset-0 size-full object-cover"
          onError={() => setFailed(true)}
        />
      ) : (
        <span className="flex size-12 items-center justify-center rounded-lg bg-hover/60 text-faint">
          <Icon size={26} strokeWidth={1.5} />
        </span>
      )}
    </div>
  );
}

/** The 16:9 picture of a card. The key makes a new address load even if the previous one has failed. */
const WelcomeCardPoster = (props: PosterProps) => <PosterImage key={props.coverUrl ?? ''} {...props} />;

export interface WelcomeContentCardProps extends PosterProps {
  title: string;
  description?: string;
  /** Reserves two lines, so that the cards of a row line up. */
  reserveDescriptionSpace?: boolean;
  /**
   * Placed inside a `p` element, so pass inline content: a `div` in there would be invalid HTML.
   */
  metadata: ReactNode;
  /** Buttons at the bottom, only for cards without `openAction`. */
  actions?: ReactNode;
  /** A button on top of the card, outside the card's own button. */
  overlayAction?: ReactElement;
  /** Makes the whole card a button. */
  openAction?: { disabled: boolean; isOpening: boolean; path: string; onOpen: () => void };
}

/** The card for works and templates on the start page. */
export function WelcomeContentCard({
  title,
  coverUrl,
  fallbackIcon,
  description = '',
  reserveDescriptionSpace = false,
  metadata,
  actions,
  overlayAction,
  openAction,
}: WelcomeContentCardProps) {
  const { t } = useLanguage();
  // Names the article after its heading. `useId` gives a different id to each card, so two works
  // with the same title do not clash.
  const titleId = useId();
  // A description of spaces counts as none. With `reserveDescriptionSpace` its paragraph is still
  // drawn two lines high, but hidden from screen readers; without it the paragraph is left out.
  const hasDescription = description.trim() !== '';
  // The same content goes into the button or straight into the article. HTML allows no button
  // within a button, hence the rule that `actions` is for cards without `openAction`, and hence
  // `overlayAction` is a sibling further down.
  const content = (
    <>
      <WelcomeCardPoster coverUrl={coverUrl} fallbackIcon={fallbackIcon} />
      <div className="flex flex-1 flex-col gap-1 p-3">
        <h3 id={titleId} title={title} className="truncate text-base leading-5 font-semibold">
          {title}
        </h3>
        {(hasDescription || reserveDescriptionSpace) && (
          <p
            aria-hidden={!hasDescription}
            className={clsx('line-clamp-2 text-muted', reserveDescriptionSpace && 'h-[2lh]')}
          >
            {hasDescription && (
              <>
                <b className="font-semibold text-text">{t('welcomeTemplates.descriptionLabel', '简介')}</b>{' '}
                {description}
              </>
            )}
          </p>
        )}
        <p className="truncate text-xs leading-4 text-muted">{metadata}</p>
        {actions && <div className="mt-auto flex gap-2 pt-2">{actions}</div>}
      </div>
    </>
  );
  // Keep the open button as the first child: the focus classes look for exactly that, so the ring
  // does not appear when the overlay button has the focus. Being later in the document, the
  // overlay button can lie above the content. A card that is being opened keeps its full opacity
  // although it is disabled, which sets it apart from the other disabled cards.
  return (
    <article
      aria-labelledby={titleId}
      className={clsx(
        'group relative flex min-w-0 flex-col overflow-hidden rounded-lg border border-line bg-panel transition-colors',
        openAction && !openAction.disabled && 'hover:border-line-strong hover:bg-raised',
        // The focus ring is drawn around the card, since the card would clip the ring of the button inside.
        'has-[>button:first-child:focus-visible]:outline-2 has-[>button:first-child:focus-visible]:outline-offset-1 has-[>button:first-child:focus-visible]:outline-accent',
      )}
    >
      {openAction ? (
        <button
          type="button"
          title={openAction.path}
          disabled={openAction.disabled}
          aria-busy={openAction.isOpening}
          className={clsx(
            'flex flex-1 flex-col text-left transition-opacity outline-none',
            !openAction.isOpening && 'disabled:opacity-50',
          )}
          onClick={openAction.onOpen}
        >
          {content}
        </button>
      ) : (
        content
      )}
      {overlayAction}
    </article>
  );
}

/** Marks a cloud draft, whose media may still be online. */
function WelcomeCloudDraftTag({ pendingCount }: { pendingCount: number }) {
  const { t } = useLanguage();
  // The count decides the text: 3 pending files give the sentence with the number, 0 gives the one
  // that says everything is local.
  const tip =
    pendingCount > 0
      ? t(
          'welcomeTemplates.cloudBannerPending',
          '云端草稿：{count} 个素材在云端，可在线编辑与预览；打包/导出前需下载到本地。',
          { count: pendingCount },
        )
      : t('welcomeTemplates.cloudBannerAllLocal', '云端草稿：素材已全部下载到本地。');
  return (
    <span title={tip} className="mr-2 inline-flex items-center gap-1 align-bottom text-accent">
      <Cloud size={12} aria-hidden />
      {t('topbar.cloudDraft', '云端')}
    </span>
  );
}

/**
 * Created once, because building a formatter costs far more than using it. The keys must cover
 * each `Lang`, since `formatCardTime` looks the language up here without a fallback.
 */
const dateAndTime = {
  zh: new Intl.DateTimeFormat('zh-CN', { dateStyle: 'medium', timeStyle: 'short' }),
  en: new Intl.DateTimeFormat('en', { dateStyle: 'medium', timeStyle: 'short' }),
};
/**
 * Takes milliseconds since 1970 and shows them in the time zone of the computer. `format` throws a
 * RangeError for NaN.
 */
export const formatCardTime = (time: number, lang: Lang): string => dateAndTime[lang].format(time);

export interface WelcomeProjectCardProps {
  entry: RecentProject;
  disabled: boolean;
  isOpening: boolean;
  onOpen: (entry: RecentProject) => void;
  onRemove: (event: MouseEvent, entry: RecentProject) => void;
}

export function WelcomeProjectCard({ entry, disabled, isOpening, onOpen, onRemove }: WelcomeProjectCardProps) {
  const { t, lang } = useLanguage();
  const removeLabel = t('welcome.trash.btn_label', '移至回收站');
  // The number itself is not used. Raising it renders the card again, and only then are the
  // manifest and the pending files read anew.
  const [, noticeChange] = useReducer((changes: number) => changes + 1, 0);
  // The arrow returns the result of the subscription to React as the cleanup, so braces without a
  // `return` would lose it. `noticeChange` stays the same function, which is why the list of
  // dependencies can be empty.
  useEffect(() => subscribeCloudDraftManifests(noticeChange), []);

  // Opening hides all other metadata. Otherwise the cloud tag may come first, followed by either
  // the warning or the time. The remove button is hidden by opacity alone, so the Tab key still
  // reaches it, and it appears when the focus is within the card.
  return (
    <WelcomeContentCard
      title={entry.title}
      coverUrl={entry.coverUrl}
      metadata={
        isOpening ? (
          <span className="inline-flex items-center gap-1 align-bottom text-accent">
            <LoaderCircle size={12} className="animate-spin" aria-hidden />
            {t('canvas.empty_loading_title', '正在打开作品…')}
          </span>
        ) : (
          <>
            {getCloudDraftManifest(entry.path) && (
              <WelcomeCloudDraftTag pendingCount={listPendingCloudAssets(entry.path).length} />
            )}
            {entry.isUnreachable ? (
              <span className="text-warn">{t('welcome.unreachable', '文件夹暂时没有响应')}</span>
            ) : (
              <>
                {t('welcome.last_opened', '上次打开')} {formatCardTime(entry.lastOpenedAt, lang)}
              </>
            )}
          </>
        )
      }
      openAction={{ disabled, isOpening, path: entry.path, onOpen: () => onOpen(entry) }}
      overlayAction={
        <IconButton
          variant="secondary"
          label={removeLabel}
          className="absolute! top-2 right-2 opacity-0 shadow-popup transition-opacity group-focus-within:opacity-100 group-hover:opacity-100"
          onClick={(event) => onRemove(event, entry)}
        >
          <Trash2 />
        </IconButton>
      }
    />
  );
}
