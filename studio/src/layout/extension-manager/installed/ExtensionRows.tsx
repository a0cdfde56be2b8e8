/*
 * Draws the rows of the installed tab: one kind with order buttons, a switch and buttons of the
 * caller's choice, and a plainer kind for extensions that ship with the player. Both use the same
 * summary button, which opens the details. Moves, switches and clicks go up through callbacks,
 * while the compile state and activation errors are read from the host by the extension's id. A
 * running compile takes the place of the error badge.
 */
import { ArrowRight, Check, ChevronDown, ChevronUp } from 'lucide-react';
import type { ReactNode } from 'react';
import { OFFICIAL_DETECTIVE_ID } from '#core';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { notify } from '#studio/components/notice.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import {
  AWAITING_YES,
  useExtensionActivationErrors,
  useIsExtensionCompiling,
} from '#studio/extensibility/host/status.ts';
import { runtimeExtensionLabel } from '#studio/extensibility/workspace/devState.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import type { BuiltinExtensionCard } from '../builtinCards.ts';
import type { ListedExtension } from '../useExtensionLists.ts';
import { activationFailureHint } from './activationHint.ts';

/**
 * `isFirst` and `isLast` each block one order button. A list without `onMove` can leave them out,
 * as both buttons are disabled there anyway.
 */
interface ExtensionRowProps {
  item: ListedExtension;
  isFirst?: boolean;
  isLast?: boolean;
  /**
   * Locks the order buttons and the switch. The buttons in `children` aren't reached by it, so the
   * caller must disable those itself.
   */
  isBusy: boolean;
  badge?: ReactNode;
  name?: string;
  /** The buttons at the end. */
  children: ReactNode;
  /** Absent where the order has no effect. */
  onMove?: (direction: -1 | 1) => void;
  onOpen: () => void;
  onSwitch: (enabled: boolean) => void;
}

export function ExtensionRow({ item, isFirst, isLast, isBusy, badge, children, ...props }: ExtensionRowProps) {
  const { t } = useLanguage();
  // The empty defaults let `filter(Boolean)` below drop a missing publisher or version, so that
  // neither a lone separator nor a bare `v` shows.
  const { id, publisher = '', version = '' } = item.manifest;
  // `name` is taken out with a fallback to the manifest's label; what stays in `on` are the three
  // callbacks.
  const { name = runtimeExtensionLabel(item.manifest), ...on } = props;
  const isCompiling = useIsExtensionCompiling(id);
  return (
    <li className="extension-row" aria-label={name}>
      <div className="extension-order">
        <IconButton
          label={t('left_sidebar.extensions.move_up', '上移（更早激活）')}
          disabled={isFirst || isBusy || !on.onMove}
          onClick={() => on.onMove?.(-1)}
        >
          <ChevronUp />
        </IconButton>
        <IconButton
          label={t('left_sidebar.extensions.move_down', '下移（更晚激活）')}
          disabled={isLast || isBusy || !on.onMove}
          onClick={() => on.onMove?.(1)}
        >
          <ChevronDown />
        </IconButton>
      </div>
      <RowSummary name={name} details={[publisher, version && `v${version}`].filter(Boolean)} onClick={on.onOpen}>
        {badge}
      </RowSummary>
      {isCompiling ? (
        <span className="studio-badge">{t('left_sidebar.extensions.compiling', '编译中…')}</span>
      ) : (
        <ActivationErrorBadge extensionId={id} />
      )}
      <Checkbox
        label={t('left_sidebar.extensions.enabled_toggle', '启用')}
        checked={item.enabled}
        disabled={isBusy}
        onChange={on.onSwitch}
      />
      {children}
    </li>
  );
}

/**
 * The whole summary is one button, so `children` must hold nothing clickable: HTML forbids a
 * button within a button. The error badge, a button itself, therefore stands beside it.
 */
function RowSummary(props: { name: string; details: string[]; children: ReactNode; onClick: () => void }) {
  return (
    <button type="button" className="extension-summary" title={props.name} onClick={props.onClick}>
      <span>
        <strong>{props.name}</strong>
        {props.children}
      </span>
      <small>{props.details.join(' · ')}</small>
    </button>
  );
}

/**
 * Waiting for the author's consent arrives through the same map as real errors. It is told apart
 * by its exact message and shown as information, not as a failure.
 */
function ActivationErrorBadge({ extensionId }: { extensionId: string }) {
  const { t } = useLanguage();
  const message = useExtensionActivationErrors()[extensionId];
  if (!message) return null;
  const isWaiting = message === AWAITING_YES;
  const label = isWaiting
    ? t('left_sidebar.extensions.awaiting_yes', '待确认')
    : t('left_sidebar.extensions.activation_failed', '激活失败');
  // Serves as the tooltip and as the body of the notice: first the error, then on a new line what
  // the author can do.
  const description = `${errorText(message)}\n${activationFailureHint(message)}`;
  return (
    <button
      type="button"
      className={`studio-badge ${isWaiting ? 'is-accent' : 'is-error'}`}
      title={description}
      onClick={() => notify(isWaiting ? 'info' : 'error', label, { id: `activation:${extensionId}`, description })}
    >
      {label}
    </button>
  );
}

/**
 * The Chinese texts are fallbacks. The dictionary keys are built from the same origin, such as
 * `tip_official` and `origin_official`, so renaming an entry here changes its keys too.
 */
const ORIGINS = {
  builtin: {
    badge: '内置',
    tip: '社区收编的内置扩展：随播放器发版更新，不随商城即时更新',
  },
  official: {
    badge: '官方内置',
    tip: '官方内置扩展随引擎常驻就绪，可在皮肤预览检视配置、在交互节点中按需挂载',
  },
};

/**
 * Asks for the panel through a window event, so this row needs no import of the panel's code.
 */
const openDetectiveWorkbench = () =>
  window.dispatchEvent(new CustomEvent('vts:open-left-panel', { detail: { panelId: 'builtin.panel.detective' } }));

/**
 * Has no switch and no order buttons. The detective extension gets a button to its workbench where
 * the others show a check mark; that icon has no text, so its tip is also its accessible name.
 */
export function BuiltinExtensionRow({ item, onClick }: { item: BuiltinExtensionCard; onClick: () => void }) {
  const { t } = useLanguage();
  const { id, name, publisher, version } = item.manifest;
  const { badge, tip } = ORIGINS[item.origin];
  const label = t(`extensions.builtin.tip_${item.origin}`, tip);
  return (
    <li className="extension-row" aria-label={name}>
      <RowSummary name={name} details={[publisher, `v${version}`, item.categoryLabel]} onClick={onClick}>
        <span className="studio-badge is-accent">{t(`extensions.builtin.origin_${item.origin}`, badge)}</span>
        <span className="studio-badge">{item.tierLabel}</span>
      </RowSummary>
      {id === OFFICIAL_DETECTIVE_ID ? (
        <StudioButton
          size="compact"
          title={t('extensions.builtin.workbench_tip', '打开探案创作者工作台（物证 / 对质预设 / 审讯场次）')}
          onClick={openDetectiveWorkbench}
        >
          {t('extensions.builtin.workbench', '工作台')}
          <ArrowRight />
        </StudioButton>
      ) : (
        <span role="img" className="px-1 text-ok" title={label} aria-label={label}>
          <Check size={14} />
        </span>
      )}
    </li>
  );
}
