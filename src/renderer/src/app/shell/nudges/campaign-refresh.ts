const COOLDOWN_MS = 10 * 60 * 1000

type Campaign = Readonly<{ canRefresh: () => boolean; refresh: () => void; now?: () => number }>

/**
 * Creates a function that asks for the state of the running promotion, at most once in ten minutes unless it is forced.
 */
export const createCampaignRefresh = ({ canRefresh, refresh, now = Date.now }: Campaign) => {
  let refreshedAt = Number.NEGATIVE_INFINITY
  return ({ isForced = false } = {}): void => {
    if (!canRefresh() || (!isForced && now() - refreshedAt < COOLDOWN_MS)) return
    refreshedAt = now()
    refresh()
  }
}
