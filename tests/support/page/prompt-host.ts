// A conversation over the running application's window, on its real bridge, with the box in which the user writes to the
// agent. `prompt-window.ts` puts this into the page and drives it.

import { createPinia, setActivePinia } from 'pinia'
import { type App, createApp, h, shallowReactive, shallowRef } from 'vue'
import { aggregateBlocks } from '#renderer/agent/blocks/aggregate.ts'
import { liveInteractiveCallIds } from '#renderer/agent/blocks/live-state.ts'
import type {
  AgentPromptComposer,
  AgentPromptComposerProps,
  AgentSubmitPayload,
} from '#renderer/agent/chat/prompt/composer-state.ts'
import { foldSkillIntoSeed, toSkillRef } from '#renderer/agent/chat/prompt/fold-skill.ts'
import InjectQueueList from '#renderer/agent/chat/prompt/inject-queue-list.vue'
import PromptComposer from '#renderer/agent/chat/prompt/prompt-composer.vue'
import { useConversation } from '#renderer/agent/session/use-conversation.ts'
import AssistantAnswer from '#renderer/agent/transcript/assistant-answer.vue'
import UserTurn from '#renderer/agent/transcript/user-turn.vue'
import { i18n, initI18n, uiLocale } from '#renderer/core/i18n/i18n.ts'

/**
 * Stays in the document for good, and each opening mounts into it. `findBox` searches only here,
 * so it can't pick up a text box of the application behind.
 */
const place = document.body.appendChild(document.createElement('main'))
place.className = 'pane'
place.style.cssText =
  'position: fixed; inset: 0 0 0 auto; inline-size: 420px; z-index: 9; overflow: auto; padding: 12px; display: block'

let app: App | undefined
/**
 * Set during `app.mount`, when the setup of `Screen` runs. It is kept outside so that `open` can
 * dispose of the conversation after unmounting its screen.
 */
let shown: ReturnType<typeof useConversation> | undefined
/**
 * Props from the test, spread over the composer's own, so they win over `running` and `question`.
 * Being reactive, they redraw the screen when `set` changes them.
 */
const inputs = shallowReactive<{
  -readonly [Name in keyof AgentPromptComposerProps]: AgentPromptComposerProps[Name]
}>({})
const composer = shallowRef<AgentPromptComposer | null>(null)
/** What the composer has raised, with its payload. */
const events: (readonly [name: string, ...payload: unknown[]])[] = []

const Screen = {
  setup() {
    const conversation = useConversation({ onUnsent: unsent => composer.value?.takeBack(unsent) })
    conversation.subscribe()
    shown = conversation

    const submit = (payload: AgentSubmitPayload): void => {
      events.push(['submit', payload])
      const { text, images, files, skill } = payload
      // During a turn the message joins the queue if the conversation allows it. In all other
      // cases it is sent as a prompt, with the skill folded in.
      if (conversation.busy.value && conversation.canQueueInject.value)
        return void conversation.queueInject(text, images, files)
      const prompt = foldSkillIntoSeed(text, skill, uiLocale())
      // `displayText` keeps what the user typed apart from the prompt with the skill. An empty
      // text becomes undefined.
      conversation.send(prompt, images, files, { skill: toSkillRef(skill), displayText: text || undefined })
    }
    const stop = (): void => {
      events.push(['stop'])
      // `cancel` runs first, as an argument, and the text it returns goes back into the box.
      composer.value?.takeBack({ text: conversation.cancel(), images: [], files: [] })
    }
    const edit = (key: string): void => {
      // On null the box keeps its content, but it gets the focus either way.
      const text = conversation.takeInjectForEdit(key)
      if (text !== null) composer.value?.takeBack({ text, images: [], files: [] })
      composer.value?.focus()
    }

    return () => {
      const blocks = aggregateBlocks(conversation.messages.value)
      const live = liveInteractiveCallIds(blocks, conversation.canInteract.value)
      // The composer takes one question at most: the last interactive block whose call is still
      // live.
      const question = blocks.findLast(block => block.type === 'interactive' && live.has(block.toolCall.id))
      return h('div', { style: 'display: grid; grid-template-columns: minmax(0, 1fr); gap: 12px' }, [
        ...blocks.map(block => {
          if (block.type === 'user') return h(UserTurn, { key: block.key, text: block.content })
          return block.type === 'prose'
            ? h(AssistantAnswer, { key: block.key, content: block.content })
            : null
        }),
        h(InjectQueueList, {
          pills: conversation.injectPills.value,
          onEdit: edit,
          onDismiss: conversation.dismissInject,
        }),
        h(PromptComposer, {
          ref: composer,
          running: conversation.busy.value,
          question: question?.type === 'interactive' ? question.toolCall : null,
          ...inputs,
          onSubmit: submit,
          onStop: stop,
          // Commands are only recorded. Answers, below, are recorded and also passed to the
          // conversation.
          onCommand: (name: string) => void events.push(['command', name]),
          onAnswer(requestId, answers, callId) {
            events.push(['answer', callId, answers])
            conversation.answerQuestion(requestId, answers)
          },
        }),
      ])
    }
  },
}

const findBox = (): HTMLTextAreaElement => {
  const box = place.querySelector<HTMLTextAreaElement>('.prompt > textarea')
  if (!box) throw new Error('No composer is open')
  return box
}

const host = {
  // Functions rather than values, because each `open` replaces the composer and the conversation.
  composer: () => composer.value,
  conversation: () => shown,
  /** In the place of the one before. */
  open(given: AgentPromptComposerProps = {}): void {
    events.length = 0
    app?.unmount()
    shown?.dispose()
    // `Object.assign` alone would leave props from the last opening. After `open({ running: true
    // })`, a plain `open()` must not still have `running`.
    for (const name of Object.keys(inputs)) delete inputs[name as keyof typeof inputs]
    Object.assign(inputs, given)
    const pinia = createPinia()
    // Stores that are used outside a component now come from the new pinia too.
    setActivePinia(pinia)
    app = createApp(Screen).use(pinia).use(i18n)
    app.mount(place)
  },
  set: (changed: AgentPromptComposerProps) => void Object.assign(inputs, changed),
  // Empties the list as it returns it, so each event is handed out once. After two events, the
  // first call returns both and the next returns none.
  takeEvents: () => events.splice(0),

  /** Each file holds its name. */
  drop(names: readonly string[]): void {
    const dataTransfer = new DataTransfer()
    for (const name of names) dataTransfer.items.add(new File([name], name, { type: 'text/plain' }))
    // Bubbling lets handlers on elements around the box see the drop, and `cancelable` lets them
    // prevent the browser's own handling.
    findBox().dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  },
  /** Puts the caret there, and the middle of the text into sight. */
  placeCaret(at: number): void {
    const box = findBox()
    box.setSelectionRange(at, at)
    // With a text 1000 pixels high this scrolls to 400. For a short text the result can be
    // negative, which the browser turns into 0.
    box.scrollTop = box.scrollHeight / 2 - 100
  },
  readPlace() {
    const { selectionStart, scrollTop, clientHeight } = findBox()
    return { selectionStart, scrollTop, clientHeight, hasFocus: document.activeElement === findBox() }
  },
}

// Nothing waits for this, so the host is on `window` as soon as the module has run.
void initI18n()
Object.assign(window, { promptHost: host })
