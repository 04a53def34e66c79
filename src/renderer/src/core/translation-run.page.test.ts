/*
 * Checks which events and answers a translation run takes notice of, over a page bridge whose
 * start calls stay open until the test answers them. A test starts runs through `openOwner`,
 * pushes events as the main process would, and reads what reached the listener and which request
 * ids were cancelled. Holding an answer back lets events arrive before their start call has
 * returned.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { MailTranslateEvent, MailTranslateRequest } from '#shared/types/mail-translate.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useTranslationRun } from './translation-run.ts'

const GREETING = { nodes: [{ node_id: 'n-0', text: 'Hello' }], emailId: '', accountId: '' }

/** Opens a window with one owner of runs. `answerStart` answers the oldest open call. */
const openOwner = () => {
  // Resolvers of the start calls still open, oldest first, so a replaced run gets its answer
  // before the run that replaced it.
  const waiting: ((answer: IpcResult<true>) => void)[] = []
  const started: MailTranslateRequest[] = []
  const cancelled: string[] = []
  const { push } = openPageBridge({
    mail: {
      translateStart: request => {
        started.push(request)
        return new Promise(resolve => waiting.push(resolve))
      },
      translateCancel: ({ reqId }) => {
        cancelled.push(reqId)
        return { success: true, data: true }
      },
    },
  })
  const heard: string[] = []
  // Takes the place of a component: stopping it triggers the `onScopeDispose` of the run.
  const scope = effectScope()
  const run = scope.run(() =>
    useTranslationRun('Test', {
      onNode: ({ translatedText }) => heard.push(translatedText),
      onDone: ({ nodeCount, failedCount }) => heard.push(`done ${nodeCount} ${failedCount}`),
      onFailure: reason => heard.push(`failed ${reason}`),
    }),
  )
  if (!run) throw new Error('The scope has ended')
  const start = async (targetLanguage: string) => {
    const count = started.length
    // Not awaited, since it settles only after `answerStart`. The poll waits until the request has
    // reached the bridge, where its id can be read.
    void run.start({ ...GREETING, targetLanguage })
    await expect.poll(() => started).toHaveLength(count + 1)
    return started[count]?.reqId ?? ''
  }
  return {
    run,
    start,
    heard,
    cancelled,
    leave: () => scope.stop(),
    answerStart: (answer: IpcResult<true> = { success: true, data: true }) => waiting.shift()?.(answer),
    tell: (event: MailTranslateEvent) => push('mail', 'onTranslateEvent', event),
  }
}

const translated = (reqId: string, translatedText: string): MailTranslateEvent => ({
  reqId,
  type: 'node',
  nodeId: 'n-0',
  status: 'success',
  translatedText,
})

test('only events of the latest run count, also before its call returns, and a replaced run is cancelled twice', async () => {
  const { run, start, heard, cancelled, answerStart, tell } = openOwner()
  const german = await start('German')
  const french = await start('French')
  expect(french).not.toBe(german)
  await expect.poll(() => cancelled).toEqual([german])

  tell(translated(german, 'Hallo'))
  tell(translated('of another window', 'Hola'))
  tell(translated(french, 'Bonjour'))
  tell({ reqId: german, type: 'error', message: 'late' })
  // Answers the German start, the oldest open one. French is active by now, so the refusal reaches
  // no listener and sends the second cancel for German instead.
  answerStart({ success: false, error: { message: 'too late' } })
  await expect.poll(() => cancelled).toEqual([german, german])
  expect(run.isTranslating()).toBe(true)

  const progress = { reqId: french, type: 'progress', total: 4, completedBatches: 0 } as const
  tell({ ...progress, current: 3, percent: 75, batches: 2 })
  // Lower figures do not take the progress back: 3 and 75 stay. The 4 in `done 4 1` is the total
  // reported here, not the one node of the request.
  tell({ ...progress, current: 2, percent: 50, batches: null })
  expect(run.progress.value).toEqual({ current: 3, total: 4, percent: 75 })
  tell({ reqId: french, type: 'done', failedCount: 1 })
  expect(heard).toEqual(['Bonjour', 'done 4 1'])
  expect(run.isTranslating()).toBe(false)
})

test('a refused start and an error during the run are failures; the end of the owner only cancels the run', async () => {
  const { run, start, heard, cancelled, answerStart, tell, leave } = openOwner()
  await start('German')
  answerStart({ success: false, error: { message: 'refused' } })
  await expect.poll(() => heard).toEqual(['failed refused'])

  const broken = await start('German')
  tell({ reqId: broken, type: 'error', message: 'cut off' })
  expect(heard).toEqual(['failed refused', 'failed cut off'])
  expect(run.isTranslating()).toBe(false)

  const last = await start('German')
  leave()
  // Only the last id is here: the refused run was still active when its answer came, and the
  // broken one never gets an answer, so neither sent a cancel.
  await expect.poll(() => cancelled).toEqual([last])
  tell(translated(last, 'Hallo'))
  expect(heard).toHaveLength(2)
})
