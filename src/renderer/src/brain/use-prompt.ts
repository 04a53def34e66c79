import { onScopeDispose, type ShallowReactive, shallowReactive } from 'vue'

export type PromptState = Readonly<{
  /** "confirm" is only for what asks before it begins. */
  mode: 'idle' | 'prompt' | 'confirm' | 'loading' | 'error'
  text: string
  /** Why it did not work. */
  error: string
}>

const IDLE: PromptState = { mode: 'idle', text: '', error: '' }

/** Where a request stands that the user writes in their own words. `PromptFrame` draws it. */
export const usePrompt = () => {
  const state: ShallowReactive<{ -readonly [Name in keyof PromptState]: PromptState[Name] }> =
    shallowReactive({ ...IDLE })
  /** Counts the changes of mode, so that a late answer finds out that nobody waits for it. */
  let step = 0
  onScopeDispose(() => {
    step += 1
  })
  const go = (next: Partial<PromptState>): number => {
    Object.assign(state, next)
    step += 1
    return step
  }

  return {
    state,
    /** A prompt that opens again shows what was written before only if it is handed over. */
    open: (text = '') => void go({ mode: 'prompt', text, error: '' }),
    confirm: () => void go({ mode: 'confirm', error: '' }),
    close: () => void go(IDLE),
    /**
     * Runs one request at a time. `isAwaited` turns false when the component has gone or the prompt has been closed. A
     * failure is then nobody's any more; otherwise `explain` says it to the user.
     */
    async run(
      request: (isAwaited: () => boolean) => Promise<void>,
      explain: (error: unknown) => string,
    ): Promise<void> {
      if (state.mode === 'loading') return
      const started = go({ mode: 'loading', error: '' })
      const isAwaited = () => step === started
      try {
        await request(isAwaited)
        if (isAwaited()) go(IDLE)
      } catch (error) {
        if (isAwaited()) go({ mode: 'error', error: explain(error) })
      }
    },
  }
}
