import { type Component, defineComponent, h, onBeforeUnmount, onMounted, onUpdated, shallowRef } from 'vue';
import type * as Vue from 'vue';
import type { ViewSituation } from '../viewProps.ts';
import { provideIconClasses } from './iconClasses.ts';

export type Framework = typeof Vue;

/**
 * Draws a view of an ordinary extension as a Vue app of its own, with the copy of Vue that the extension's code got.
 * The view's errors go to `onError`.
 */
export function inOwnApp(framework: Framework, view: Component, onError: ViewSituation['onError']): Component {
  return defineComponent({
    inheritAttrs: false,
    setup(_, { attrs }) {
      const root = shallowRef<HTMLElement>();
      const props = framework.shallowRef({ ...attrs });
      const app = framework.createApp(() => framework.h(view, props.value));
      app.config.errorHandler = (error, _view, source) => onError(error, source);
      onMounted(() => {
        provideIconClasses();
        app.mount(root.value!);
      });
      onUpdated(() => (props.value = { ...attrs }));
      onBeforeUnmount(() => app.unmount());
      return () => h('div', { ref: root, class: 'view-app' });
    },
  });
}
