// Sample runs of scheduled skills, with the conversations that hold their results. Only part of lifelike
// data.

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

/**
 * One run as it is written by hand. Times are relative, so that the runs never grow old.
 */
type Planned = Readonly<{
  slug: string
  /**
   * The start, counted back from the call. Fractions are fine: 1.4 days are 33.6 hours.
   */
  daysAgo: number
  status: string
  minutes: number
  /**
   * Without a project, the run has no `project_id` key at all.
   */
  projectId?: string
}>

/**
 * The position decides the id: the first entry becomes "planned-1". A new entry in front therefore
 * renumbers the others.
 */
const PLANNED: readonly Planned[] = [
  {
    slug: 'weekly-site-report',
    daysAgo: 1.4,
    status: 'SUCCESS',
    minutes: 2,
    projectId: 'sample-site-report-2',
  },
  { slug: 'weekly-site-report', daysAgo: 8.4, status: 'TIMEOUT', minutes: 15 },
  { slug: 'meeting-notes', daysAgo: 9.1, status: 'CANCELLED', minutes: 1 },
]

/**
 * Reads the clock on each call, so two calls give the same ids with slightly different times. The
 * result is an object with the run ids as its keys.
 */
export const sampleRuns = () =>
  Object.fromEntries(
    PLANNED.map(({ slug, daysAgo, status, minutes, projectId }, index) => {
      const startedAt = Date.now() - daysAgo * DAY_MS
      // `minutes` is turned into milliseconds for the end: 15 minutes add 900,000 to the start.
      const run = {
        run_id: `planned-${index + 1}`,
        status,
        startedAt,
        finishedAt: startedAt + (minutes * HOUR_MS) / 60,
        rule: { slug },
        trigger_type: 'schedule',
        ...(projectId && { project_id: projectId }),
      }
      return [run.run_id, run]
    }),
  )
