import clsx from 'clsx';
import { ChevronDown, X } from 'lucide-react';
import { type DragEventHandler, type ReactNode, useState } from 'react';
import { translate } from '#studio/i18n/language.tsx';
import { IconButton } from '../StudioButton.tsx';
import { InspectorHelpPopover } from './InspectorHelpPopover.tsx';
import { onFirstClick } from '../doubleClick.ts';

export interface UnityComponentProps {
  title: ReactNode;
  help?: string;
  headerActions?: ReactNode;
  children?: ReactNode;
  /** Shown in place of the content while the card is collapsed. */
  summary?: ReactNode;
  onRemove?: () => void;
  removeTitle?: string;
  defaultCollapsed?: boolean;
  /** Shows the chevron on an open card too. */
  showChevron?: boolean;
  /** If given, the owner keeps the state, and `onToggleCollapsed` tells it of every toggle. */
  collapsed?: boolean;
  onToggleCollapsed?: (collapsed: boolean) => void;
  /** Makes the header draggable, for owners that let the author reorder cards. */
  draggable?: boolean;
  onDragStart?: DragEventHandler;
  onDragOver?: DragEventHandler;
  onDrop?: DragEventHandler;
  onDragEnd?: DragEventHandler;
  /** Set while the card's item is selected, so that Delete acts on it while the header has the focus. */
  'data-shows-selected'?: boolean | undefined;
  /** "default" fills the panel's width, "card" is framed. */
  appearance?: 'default' | 'card';
}

const helpLabel = (title: ReactNode, other: string) =>
  translate('common.help_on', '{title}帮助', { title: typeof title === 'string' ? title : other });

/** The collapsible card that holds one group of properties. */
export function UnityComponent({
  title,
  help,
  headerActions,
  children,
  summary,
  onRemove,
  removeTitle = translate('common.remove_component', '移除此组件'),
  defaultCollapsed = false,
  showChevron = defaultCollapsed,
  collapsed: controlledCollapsed,
  onToggleCollapsed,
  appearance = 'default',
  ...header
}: UnityComponentProps) {
  const [ownCollapsed, setOwnCollapsed] = useState(defaultCollapsed);
  const collapsed = controlledCollapsed ?? ownCollapsed;
  const toggle = () => {
    setOwnCollapsed(!collapsed);
    onToggleCollapsed?.(!collapsed);
  };
  return (
    <section className={clsx('unity-component', appearance === 'card' && 'is-card', collapsed && 'is-collapsed')}>
      <div className="uc-header" onClick={toggle} {...header}>
        {(appearance === 'card' || showChevron || collapsed) && <ChevronDown className="uc-chevron" />}
        {/* A click bubbles up to the header, which toggles the card. */}
        <button type="button" className="uc-title" aria-expanded={!collapsed}>
          {title}
        </button>
        {help && <InspectorHelpPopover text={help} label={helpLabel(title, translate('common.component', '组件'))} />}
        {onRemove && (
          <IconButton
            className="uc-remove-btn"
            label={removeTitle}
            onClick={(event) => {
              event.stopPropagation();
              onFirstClick(onRemove)(event);
            }}
          >
            <X />
          </IconButton>
        )}
        {headerActions && (
          <div className="uc-header-actions" onClick={(event) => event.stopPropagation()}>
            {headerActions}
          </div>
        )}
      </div>
      {collapsed ? summary : <div className="uc-body">{children}</div>}
    </section>
  );
}

export function InspectorGroupHeader({
  title,
  help,
  actions,
}: {
  title: ReactNode;
  help?: string;
  actions?: ReactNode;
}) {
  return (
    <div className="unity-component is-sticky-group-head">
      <div className="uc-header is-static">
        <span className="uc-title">{title}</span>
        {help && <InspectorHelpPopover text={help} label={helpLabel(title, translate('common.group', '分组'))} />}
        {actions && <div className="uc-header-actions">{actions}</div>}
      </div>
    </div>
  );
}
