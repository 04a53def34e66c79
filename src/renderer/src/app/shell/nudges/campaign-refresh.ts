const COOLDOWN_MS = 10 * 60 * 1000

type Campaign = Readonly<{ canRefresh: () => boolean; refresh: () => void; now?: () => number }>

/** Asks for the state of the running promotion, and not again for a while unless it must. */
export const createCampaignRefresh = ({ canRefresh, refresh, now = Date.now }: Campaign) => {
  let refreshedAt = Number.NEGATIVE_INFINITY
  return ({ isForced = false } = {}): void => {
    if (!canRefresh() || (!isForced && now() - refreshedAt < COOLDOWN_MS)) return
    refreshedAt = now()
    refresh()
  }
}
