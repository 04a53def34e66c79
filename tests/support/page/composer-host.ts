// Shows a composer over the running application's window with its real bridge, as a screen does. `composer-window.ts`
// puts this into the page and operates it.

import { createPinia } from 'pinia'
import { type App, createApp, h, reactive, shallowRef } from 'vue'
import MailComposeToolbar from '#renderer/compose/compose-toolbar.vue'
import type { ComposerInputs } from '#renderer/compose/composer-context.ts'
import InlineComposer from '#renderer/compose/inline-composer.vue'
import { i18n, initI18n } from '#renderer/core/i18n/i18n.ts'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { initAppPreferences } from '#renderer/core/preferences/preferences.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { CloudFileSource } from '#shared/types/cloud-files.ts'

type Composer = InstanceType<typeof InlineComposer>

export type ComposerHost = Readonly<{
  /** Opens a composer in place of the last one. The accounts come from the application. */
  open(inputs: Omit<ComposerInputs, 'accounts'>): Promise<void>
  close(): void
  composer(): Composer
  /** Returns the name and payload of each event since the last call. */
  takeEvents(): unknown[][]
}>

/**
 * The names must be spelled as the composer emits them, because the handler names are derived from
 * them. An event that is not listed here is not recorded.
 */
const EVENTS = [
  'sent',
  'scheduled',
  'baseline-ready',
  'inline-inheritance-done',
  'canSendChange',
  'sendingChange',
  'uploadingChange',
  'sendShortcut',
  'compose-to',
  'dirty',
  'autosave',
  'sender-change',
  'close',
  'discard',
] as const

const events: unknown[][] = []
const composer = shallowRef<Composer | null>(null)
/**
 * The toolbar's state, kept up to date by the composer's events in `listeners`. It is reactive, so
 * a change redraws the toolbar.
 */
const buttons = reactive({ canSend: false, sending: false })
let app: App | undefined

/**
 * Turns each name into the prop under which Vue looks for a handler: `canSendChange` becomes
 * `onCanSendChange`, and `baseline-ready` becomes `onBaseline-ready`, with its hyphen kept.
 */
const listeners = Object.fromEntries(
  EVENTS.map(name => [
    `on${name.charAt(0).toUpperCase()}${name.slice(1)}`,
    (...payload: unknown[]) => {
      events.push([name, ...payload])
      if (name === 'canSendChange') buttons.canSend = payload[0] === true
      if (name === 'sendingChange') buttons.sending = payload[0] === true
    },
  ]),
)

/**
 * Does nothing if no composer is open, so `open` can call it every time.
 */
const close = (): void => {
  app?.unmount()
  app = undefined
}

const place = document.body.appendChild(document.createElement('div'))
place.className = 'pane'
place.style.cssText = 'position: fixed; inset: 48px 16px 16px; z-index: 1'

/**
 * Runs once for the page, however many composers are opened. The default shortcuts are set before
 * the dispatcher that handles them is installed.
 */
const isReady = Promise.all([initI18n(), initAppPreferences()]).then(() => {
  setDefaultBindings(DEFAULT_BINDINGS)
  installShortcutDispatcher()
})

const composerHost: ComposerHost = {
  async open(inputs) {
    close()
    await isReady
    const accounts = await useMail().listAccounts({ includeFolders: true })
    // The function is the root component's render function. It reads `buttons` and `composer`, so
    // the toolbar is drawn again when either changes.
    app = createApp(() => [
      h(InlineComposer, { ...inputs, ...listeners, accounts, ref: composer }),
      h(MailComposeToolbar, {
        ...buttons,
        canScheduleSend: composer.value?.scheduleAllowed ?? true,
        // Looks the composer up at the time of the click, since the ref is still empty when the
        // toolbar is first drawn.
        onSend: () => composer.value?.send(),
        onScheduleSend: (time: string) => composer.value?.scheduleSend(time),
        // Recorded here directly, as the toolbar's button does not pass through the composer.
        onDiscard: () => events.push(['discard']),
        onAttach: (source: 'local' | CloudFileSource) => composer.value?.attachFromSource(source),
      }),
    ])
    // Each composer gets a new store, so nothing in it is carried over from the last one. Mounting
    // also fills `composer`, which is why it can be used as soon as `open` settles.
    app.use(createPinia()).use(i18n).mount(place)
  },
  close,
  composer() {
    if (!composer.value) throw new Error('No composer is open')
    return composer.value
  },
  takeEvents: () => events.splice(0),
}

Object.assign(window, { composerHost })
