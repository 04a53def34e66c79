// Resize observers that remember how busy they were. The browser reports a loop of them without saying which one it was.

const BURST_GAP_MS = 200
const RECENT_WINDOW_MS = 2000

type Activity = {
  lastAtMs: number
  width: number
  height: number
  /** Calls in a row without a pause. */
  burstCount: number
  totalCount: number
}

type RecentActivity = Readonly<Omit<Activity, 'lastAtMs'> & { name: string; msAgo: number }>

/** What each observer did last, by name. Observers of one name share their entry. */
const activityByName = new Map<string, Activity>()

/**
 * Creates a resize observer that is remembered by its name, which says where it sits: "WorkspaceLayout:body". For an
 * element inside a frame, pass the frame's window: an observer of the outer page is reported as a loop when that frame
 * is replaced.
 */
export const createTrackedResizeObserver = (
  name: string,
  callback: ResizeObserverCallback,
  view: object = globalThis,
): ResizeObserver =>
  new (view as typeof globalThis).ResizeObserver((entries, observer) => {
    logCall(name, entries[0]?.contentRect)
    callback(entries, observer)
  })

const logCall = (name: string, size: DOMRectReadOnly | undefined): void => {
  const now = performance.now()
  const last = activityByName.get(name)
  const isInBurst = last !== undefined && now - last.lastAtMs <= BURST_GAP_MS
  activityByName.set(name, {
    lastAtMs: now,
    width: Math.round(size?.width ?? last?.width ?? -1),
    height: Math.round(size?.height ?? last?.height ?? -1),
    burstCount: isInBurst ? last.burstCount + 1 : 1,
    totalCount: (last?.totalCount ?? 0) + 1,
  })
}

/** Lists the observers that were called lately, the busiest first. */
export const recentResizeObserverActivity = (windowMs = RECENT_WINDOW_MS): readonly RecentActivity[] => {
  const now = performance.now()
  return [...activityByName]
    .filter(([, { lastAtMs }]) => now - lastAtMs <= windowMs)
    .map(([name, { lastAtMs, ...activity }]) => ({ name, msAgo: Math.round(now - lastAtMs), ...activity }))
    .toSorted((one, other) => other.burstCount - one.burstCount)
}

export const formatResizeObserverActivity = (rows: readonly RecentActivity[]): string =>
  rows
    .map(
      ({ name, msAgo, width, height, burstCount, totalCount }) =>
        `${name}(${width}x${height},burst:${burstCount},total:${totalCount},ms_ago:${msAgo})`,
    )
    .join('|')
