/*
 * Mounts the workspace layout with plain labelled panes and hands back the reactive state behind
 * it. Width events from the layout write into `widths`, which the render function spreads back in
 * as props, so a resized column keeps its new size. A test can read the returned objects, or
 * assign to them to redraw the screen.
 */
import { h, shallowReactive } from 'vue'
import WorkspaceLayout from '#renderer/components/workspace-layout.vue'
import { showComponent } from './show-component.ts'

type Widths = { sidebarWidth: number; listWidth: number; aiWidth: number }

const pane = (name: string) => () => h('section', { class: 'pane', 'aria-label': name }, name)

/** Shows a screen with all columns, which stores their widths. */
export const showExampleWorkspace = ({ sidebarCollapsed = false } = {}) => {
  const widths = shallowReactive<Widths>({ sidebarWidth: 220, listWidth: 360, aiWidth: 320 })
  const settings = shallowReactive({ sidebarCollapsed, aiOpen: true })
  // For example, `keep('listWidth')(400)` sets `widths.listWidth` to 400. Clamped sidebar widths
  // are stored the same way.
  const keep = (name: keyof Widths) => (width: number) => {
    widths[name] = width
  }
  showComponent({
    setup: () => () =>
      h('div', { style: { display: 'flex', blockSize: '100vh', background: 'var(--color-bg-sheet)' } }, [
        h(
          WorkspaceLayout,
          {
            ...settings,
            ...widths,
            resizableSidebar: true,
            flushSidebarGap: true,
            'onUpdate:sidebarWidth': keep('sidebarWidth'),
            'onUpdate:listWidth': keep('listWidth'),
            'onUpdate:aiWidth': keep('aiWidth'),
            onSidebarWidthClamped: keep('sidebarWidth'),
          },
          {
            toolbar: () => 'Toolbar',
            sidebar: () => h('nav', { 'aria-label': 'Folders' }, 'Folders'),
            list: pane('Messages'),
            detail: pane('Open mail'),
            ai: pane('Assistant'),
          },
        ),
      ]),
  })
  return { widths, settings }
}
