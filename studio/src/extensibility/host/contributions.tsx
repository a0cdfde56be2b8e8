/**
 * Checks and wraps what an extension registers. An error in a label, an icon or a status bar item would otherwise crash
 * the whole workbench.
 */
import { type ComponentType, isValidElement, type ReactNode } from 'react';
import { isPlainObject } from '#schema';
import { useDialogLayer } from '#studio/components/dialog/layers.ts';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import type { DialogDescriptor } from '#studio/registries/dialogs.ts';
import type { MenuItemDescriptor } from '#studio/registries/menus.ts';
import type { NodeComponentDescriptor, PanelDescriptor, StatusBarItemDescriptor } from '#studio/registries/views.ts';
import { useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { workContextOfPanels } from '#studio/state/view/panelContext.ts';
import { useView } from '#studio/state/view/viewState.ts';
import { useLeftPanelProps } from './leftPanelProps.ts';

/**
 * Throws while the extension registers the entry, so the mistake shows up as a failed activation
 * and not later in the workbench. Missing lists count as empty. The id is checked first because
 * the other message names it.
 */
function assertWhenLists({ id, when, enabledWhen }: { id: string; when?: unknown; enabledWhen?: unknown }): void {
  const isList = (clauses: unknown) => Array.isArray(clauses) && clauses.every(isPlainObject);
  if (typeof id !== 'string') throw new Error(translate('left_sidebar.extensions.missing_id', '注册项缺少 id'));
  if (!isList(when ?? []) || !isList(enabledWhen ?? []))
    throw new Error(translate('left_sidebar.extensions.bad_when', '{id} 的 when 必须是条件对象的数组', { id }));
}

/**
 * Catches only what fails while React renders `view`. Code that is called directly, such as
 * `getLabel`, needs its own `try`.
 */
const contained = (id: string, view: ReactNode) => (
  <ViewBoundary
    onFailure={(error) =>
      pushLog(
        'error',
        translate('extensions.log.extensions_cant_shown', '[扩展] {id} 无法显示：{error}', {
          id,
          error: errorText(error),
        }),
      )
    }
  >
    {view}
  </ViewBoundary>
);

function withSafeLooks<Entry extends PanelDescriptor | MenuItemDescriptor>(entry: Entry): Entry {
  assertWhenLists(entry);
  const getLabel: MenuItemDescriptor['getLabel'] = (t, context) => {
    try {
      const label = entry.getLabel(t, context);
      if (isValidElement(label)) return contained(entry.id, label);
      // React cannot draw a plain object, so the id takes its place. The same goes for null and
      // arrays, whose `typeof` is 'object' too. Strings and numbers pass unchanged.
      return typeof label === 'object' ? entry.id : label;
    } catch (error) {
      console.warn(`[extensions] ${entry.id}`, error);
      return entry.id;
    }
  };
  // The wrapped looks come after the spread in order to replace the originals. A missing icon
  // stays missing instead of becoming an empty boundary.
  return { ...entry, getLabel, icon: entry.icon && contained(entry.id, entry.icon) };
}

export const adoptMenuItem = withSafeLooks<MenuItemDescriptor>;

/** Gives an extension's panel the work as props. The studio's own panels use hooks. */
export function adoptPanel(panel: PanelDescriptor): PanelDescriptor {
  const { render: Panel } = panel;
  // Created once per registration, not per render. A new component on each render would make React
  // remount the panel and lose its state.
  const PanelWithWork: PanelDescriptor['render'] = (context) => {
    const view = useView((whole) => whole);
    return <Panel {...context} {...workContextOfPanels(useOpenWork(), useShownWork(), view)} />;
  };
  // The editing callbacks come from a hook, so they get a component of their own, and right panels
  // do not run it.
  const LeftPanel: PanelDescriptor['render'] = (context) => <PanelWithWork {...context} {...useLeftPanelProps()} />;
  // Any side other than 'right' counts as left, including a panel that names none.
  return { ...withSafeLooks(panel), render: panel.side === 'right' ? PanelWithWork : LeftPanel };
}

/** Draws an extension's dialog above the workbench, whose toolbars have a z-index of their own. */
export function adoptDialog({ id, component }: DialogDescriptor): DialogDescriptor {
  const Dialog = component as ComponentType<object>;
  const DialogOnTop = (props: object) => {
    const { zIndex } = useDialogLayer();
    // A z-index has no effect on a statically positioned element, hence `relative`. The wrapper
    // also keeps z-indexes used inside the dialog from competing with the workbench's.
    return (
      <div className="relative" style={{ zIndex }}>
        <Dialog {...props} />
      </div>
    );
  };
  return { id, component: DialogOnTop };
}

export function adoptStatusBarItem(item: StatusBarItemDescriptor): StatusBarItemDescriptor {
  assertWhenLists(item);
  const { render: Item } = item;
  // Rendered as an element, not called, so that its errors arise inside the boundary and it may
  // use hooks.
  return { ...item, render: (context) => contained(item.id, <Item {...context} />) };
}

/**
 * Only checked: the descriptor is returned as it came, without a boundary around what it draws.
 */
export function adoptNodeComponent(component: NodeComponentDescriptor): NodeComponentDescriptor {
  assertWhenLists(component);
  return component;
}
