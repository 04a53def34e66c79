// Moves through sent mail page by page. Each page is a run of its own, which the server keeps for the way back.

import { shallowRef } from 'vue'
import type { SendCheckRuleSettings } from '#shared/send-check/rules.ts'
import type { SendCheckSimulation } from './use-simulation.ts'

type Surroundings = Readonly<{
  /** A simulation that is closed starts nothing. */
  isOpen: () => boolean
  locale: () => string
  settings: () => SendCheckRuleSettings
}>

export const createSimulationPages = (
  simulation: Pick<SendCheckSimulation, 'run' | 'error' | 'prepare' | 'resume' | 'compare'>,
  { isOpen, locale, settings }: Surroundings,
) => {
  const { run, error, prepare, resume, compare } = simulation
  const pageSize = shallowRef<unknown>(25)
  /** The runs of earlier pages, beginning with the first page. */
  const pageHistory = shallowRef<readonly string[]>([])

  const isPageSize = (size: unknown): size is number =>
    Number.isInteger(size) && Number(size) >= 1 && Number(size) <= 100

  const startRun = async (cursor?: string): Promise<void> => {
    const { value: size } = pageSize
    if (!isPageSize(size)) return
    const previousId = run.value?.runId
    await prepare(locale(), size, cursor)
    if (!isOpen() || error.value || !run.value || run.value.runId === previousId) return
    pageHistory.value = cursor && previousId ? [...pageHistory.value, previousId] : []
    await compare(settings())
  }

  /** Opens an earlier run. Its finished checks are not made again. */
  const reopen = async (runId: string, history: readonly string[]): Promise<void> => {
    const isResumed = await resume(runId, settings())
    if (!isResumed || !isOpen() || error.value || run.value?.runId !== runId) return
    pageHistory.value = history
    await compare(settings(), true)
  }

  return {
    pageSize,
    pageHistory,
    hasValidPageSize: () => isPageSize(pageSize.value),
    startFirstPage: () => startRun(),
    async showNextPage(): Promise<void> {
      const cursor = run.value?.nextCursor
      if (cursor) await startRun(cursor)
    },
    async showPreviousPage(): Promise<void> {
      const runId = pageHistory.value.at(-1)
      if (runId) await reopen(runId, pageHistory.value.slice(0, -1))
    },
    openRun: (runId: string) => reopen(runId.trim(), []),
  }
}
