/*
 * Mounts a throwaway component that reads the injected ports and components, first in an app that
 * provides none of them and then in one that provides them, and compares what its setup received.
 */
import { expect, test } from 'vitest'
import { type App, defineComponent } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { i18n } from '../i18n/i18n.ts'
import {
  CONFIRM_ERROR_FALLBACK_KEY,
  NOOP_QORCAL_AGENT_PORT,
  QORCAL_AGENT_PORT_KEY,
  useQorcalAgentPort,
} from './calendar-agent-port.ts'
import {
  ATTACHMENT_PREVIEW_COMPONENT_KEY,
  DESCRIPTION_EDITOR_COMPONENT_KEY,
  useAttachmentPreviewComponent,
  useDescriptionEditorComponent,
} from './provided-components.ts'
import { useShellIntents } from './shell-intents.ts'

/**
 * Setup runs while the component is being mounted, so `values` is filled before this returns.
 */
const readAll = (provide: (app: App) => void = () => {}) => {
  let values: readonly unknown[] = []
  const setup = () => {
    const port = useQorcalAgentPort()
    // With nothing provided, these calls land on the no-op port and must not throw.
    port.markDraftConfirmed('project', 'event.qorcal')
    port.trackWriteBack('project', 'event.qorcal', Promise.resolve())
    port.closeAgentFileModal()
    const canPreview = port.registerCalendarDraftPreview !== undefined
    // No window here provides a bus, so the fallback only logs the kind of the intent. The first
    // run looks for it in the forwarded log.
    useShellIntents().post({ kind: 'mail.composeTo', target: 'mail', payload: {} })
    values = [useAttachmentPreviewComponent(), useDescriptionEditorComponent(), canPreview]
    return () => null
  }
  showComponent(defineComponent({ setup }), {}, { install: provide })
  return values
}

test('the calendar works in a window that does not provide all values', () => {
  const lines = recordCalls<[line: Readonly<{ message: string }>]>()
  openPageBridge({ log: { forward: lines.answer } })
  expect(readAll()).toEqual([null, null, false])
  expect(lines.calls[0]?.[0].message).toContain('mail.composeTo')

  const [preview, editor] = [defineComponent({}), defineComponent({})]
  const nothing = () => {}
  const provided = readAll(app => {
    app.provide(ATTACHMENT_PREVIEW_COMPONENT_KEY, preview)
    app.provide(DESCRIPTION_EDITOR_COMPONENT_KEY, editor)
    // The no-op port leaves out the optional preview registration, so adding it is what turns the
    // third value from false to true.
    app.provide(QORCAL_AGENT_PORT_KEY, {
      ...NOOP_QORCAL_AGENT_PORT,
      registerCalendarDraftPreview: () => nothing,
    })
  })
  expect(provided).toEqual([preview, editor, true])
  expect(i18n.global.te(CONFIRM_ERROR_FALLBACK_KEY)).toBe(true)
})
