// Dictation into a field: the microphone's sound goes to the main process, and text comes back.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, ref } from 'vue'
import { callMain, listenToMain, readFromMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { dismissToast, showToast } from '#renderer/core/toasts.ts'
import type { VoiceEvent } from '#shared/types/voice.ts'
import { listenToMicrophone, type SampleBlock } from './microphone.ts'
import { resampleForSpeech, toPcm16 } from './pcm.ts'

type RecordingStatus = 'start' | 'connecting' | 'speech' | 'processing'

type Dictation = Readonly<{
  sessionId: string
  /** Aborting it releases the microphone. */
  capture: AbortController
  stopListening: () => void
}>

/** How long the last words may take after the user has finished. */
const FINISH_LIMIT_MS = 15_000
const REFUSALS: ReadonlySet<string> = new Set(['NotAllowedError', 'PermissionDeniedError'])

const log = getLogger('VoiceInput')

/** The toast of the last failure. It stays until the next attempt, also when that is made in another field. */
let failureToast = ''

/** Adds spoken words to what is written already, also on a new line that the user has begun. */
export const appendSpokenWords = (written: string, words: string): string =>
  written.replace(/(?<=\S)$/, ' ') + words

/** Offers dictation to a component, and ends it with the component. */
export const useVoiceInput = ({
  insertText,
  logTag = '[VoiceInput]',
}: Readonly<{ insertText: (text: string) => void; logTag?: string }>) => {
  const { t } = i18n.global
  const recordingStatus = ref<RecordingStatus>('start')
  /** What has been understood so far of what is being said. */
  const interimText = ref('')
  let dictation: Dictation | undefined
  let transcript = ''
  /** The server has placed the text itself. */
  let hasInserted = false
  let finishTimer: ReturnType<typeof setTimeout> | undefined

  const cleanup = (): void => {
    clearTimeout(finishTimer)
    const ended = dictation
    dictation = undefined
    transcript = ''
    hasInserted = false
    interimText.value = ''
    recordingStatus.value = 'start'
    if (!ended) return
    const { sessionId, capture, stopListening } = ended
    capture.abort()
    stopListening()
    void callMain(main => main.voice?.stop({ sessionId }))
  }
  tryOnScopeDispose(cleanup)

  const showFailure = (): void => {
    const logKey = 'aiWrite.voiceError'
    dismissToast(failureToast)
    failureToast = showToast({ tone: 'error', text: t(logKey), logKey })
  }

  /** Inserts what was understood, and ends. */
  const commit = (): void => {
    const text = hasInserted ? '' : transcript || interimText.value.trim()
    cleanup()
    if (text) insertText(text)
  }

  const handleEvent = (event: VoiceEvent): void => {
    if (event.sessionId !== dictation?.sessionId) return
    switch (event.type) {
      case 'opened':
      case 'session_started':
        if (recordingStatus.value === 'connecting') recordingStatus.value = 'speech'
        break
      case 'transcription_delta':
        interimText.value = event.text
        break
      case 'transcription_complete':
        transcript = event.text.trim()
        interimText.value = ''
        break
      case 'whisper_transcription':
        transcript ||= event.text.trim()
        break
      case 'computer':
        for (const action of event.actions) {
          if (action.type !== 'insert' || !action.value) continue
          hasInserted = true
          insertText(action.value)
        }
        // Without an insertion, what was understood still counts.
        if (hasInserted) interimText.value = ''
        break
      case 'finish':
      case 'closed':
        commit()
        break
      case 'error':
        log.warn(`${logTag} voice error reason:${event.message}`)
        // The user should not have to say everything again.
        commit()
        showFailure()
        break
    }
  }

  const sendBlock = async (sessionId: string, { samples, samplesPerSecond }: SampleBlock): Promise<void> => {
    const pcm = toPcm16(resampleForSpeech(samples, samplesPerSecond))
    const sent = await callMain(main => main.voice?.audioChunk({ sessionId, pcm }))
    if (!sent.success) log.warn(`${logTag} audio frame send failed reason:${sent.error.message}`)
  }

  const finishSpeaking = ({ sessionId, capture }: Dictation): void => {
    capture.abort()
    recordingStatus.value = 'processing'
    void callMain(main => main.voice?.commit({ sessionId }))
    finishTimer = setTimeout(commit, FINISH_LIMIT_MS)
  }

  const capture = async (begun: Dictation): Promise<void> => {
    const { signal } = begun.capture
    const onBlock = (block: SampleBlock) => void sendBlock(begun.sessionId, block)
    const onLost = () => {
      log.warn(`${logTag} microphone lost`)
      // What was said until then counts.
      if (recordingStatus.value === 'speech') finishSpeaking(begun)
      else cleanup()
      showFailure()
    }
    try {
      await listenToMicrophone({ onBlock, onLost }, signal)
    } catch (error) {
      // The user may dictate again by now, with a microphone that works.
      if (signal.aborted) return
      log.error(`${logTag} mic access denied`, error)
      if (error instanceof Error && REFUSALS.has(error.name))
        log.warn(`${logTag} ${t('aiWrite.micPermissionDenied')}`)
      cleanup()
    }
  }

  const begin = async (): Promise<void> => {
    if (!readFromMain(main => main.voice)) {
      log.warn(`${logTag} voice IPC unavailable`)
      return
    }
    dismissToast(failureToast)
    const begun: Dictation = {
      sessionId: crypto.randomUUID(),
      capture: new AbortController(),
      stopListening: listenToMain(main => main.voice?.onEvent(handleEvent)),
    }
    dictation = begun
    recordingStatus.value = 'connecting'
    void capture(begun)
    const { sessionId } = begun
    const result = await callMain(main => main.voice?.start({ sessionId }))
    if (result.success || dictation !== begun) return
    log.error(`${logTag} start failed reason:${result.error.message || 'unknown'}`)
    cleanup()
  }

  return {
    recordingStatus,
    isRecording: computed(() => recordingStatus.value !== 'start'),
    statusText: computed(() => {
      if (recordingStatus.value === 'start') return ''
      return t(recordingStatus.value === 'processing' ? 'aiWrite.transcribing' : 'aiWrite.listening')
    }),
    interimText,

    /** Begins a dictation, or ends the running one. */
    handleMicClick(): void {
      if (recordingStatus.value === 'start') void begin()
      else if (recordingStatus.value === 'connecting') cleanup()
      else if (recordingStatus.value === 'speech' && dictation) finishSpeaking(dictation)
    },
    commit,
    /** Ends the dictation and inserts nothing. */
    cleanup,
  }
}
