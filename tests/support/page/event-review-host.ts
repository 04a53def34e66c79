// The editor of an event beside an open assistant, in the running application's window and on its real bridge: no screen
// has that column yet.

import { createPinia, setActivePinia } from 'pinia'
import { type App, createApp, h, ref } from 'vue'
import { createAgentDock } from '#renderer/agent/agent-dock.ts'
import { useAgentFileModalStore } from '#renderer/agent/agent-file-modal-store.ts'
import { createQorcalAgentPort } from '#renderer/agent/calendar-port.ts'
import CalendarActionCardHost from '#renderer/calendar/editor/host/action-card-host.vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import SignatureEditor from '#renderer/compose/signature-editor.vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n, initI18n } from '#renderer/core/i18n/i18n.ts'
import { AGENT_DOCK_KEY } from '#renderer/core/ports/agent-dock.ts'
import { QORCAL_AGENT_PORT_KEY } from '#renderer/core/ports/calendar-agent-port.ts'
import { DESCRIPTION_EDITOR_COMPONENT_KEY } from '#renderer/core/ports/provided-components.ts'

/**
 * The same store is made active and given to the app. `useCalendar` and the file store are called
 * outside a component below, and must reach the state that the editor shows.
 */
const pinia = createPinia()
setActivePinia(pinia)
const editor = ref<InstanceType<typeof CalendarActionCardHost>>()
/**
 * Only created here. `edit` mounts it, after the texts are loaded and all values below are
 * provided.
 */
const app: App = createApp({ render: () => h(CalendarActionCardHost, { ref: editor, agentOpen: true }) })
app
  .use(pinia)
  .use(i18n)
  .provide(QORCAL_AGENT_PORT_KEY, createQorcalAgentPort(pinia))
  .provide(AGENT_DOCK_KEY, createAgentDock({}))
  .provide(DESCRIPTION_EDITOR_COMPONENT_KEY, SignatureEditor)

Object.assign(window, {
  eventReviewHost: {
    // Call it once per page, and before `openFile` if the file is to appear beside the editor,
    // because it mounts the app. It rejects if the event cannot be read, and the editor then stays
    // closed.
    async edit(eventId: string): Promise<void> {
      await initI18n()
      app.mount(document.body.appendChild(document.createElement('div')))
      const answer = await callMain(main => main.calendar?.getEvent({ eventId, platform: 'google' }))
      if (!answer.success || !answer.data) throw new Error(`The event ${eventId} cannot be read`)
      // Replaces the whole list in the store before the editor opens, so the event is already
      // known there.
      useCalendar().events = [answer.data]
      editor.value?.open(answer.data, 'modify')
    },
    openFile: (projectId: string, path: string) =>
      useAgentFileModalStore().openProducedFile(projectId, { name: path, path }, null, true),
  },
})
