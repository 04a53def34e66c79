// The credit campaign for the signed-in user: their benefit, and the credits that they earn by inviting others. What
// was last known shows at once; the backend's answers then decide, and are requested again when they expire.

import { useOnline } from '@vueuse/core'
import { defineStore } from 'pinia'
import { type ComputedRef, computed, toRefs, watch } from 'vue'
import { callMainPlain, IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { finiteNumber, wireBoolean } from '#shared/read-fields.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import type { AugustPromotionStatus } from '#shared/types/promotion.ts'
import type { ReferralOverview, ReferralQuota, ReferralSettlement } from '#shared/types/referral.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { consumeOpening } from './campaign-markers.ts'
import { type CampaignSnapshot, readSnapshot, removeSnapshot, writeSnapshot } from './campaign-snapshot.ts'
import { delayUntilRefresh, deriveCampaign, renewSnapshot } from './campaign-state.ts'
import { createCampaignSurfaces, type SurfaceFields } from './campaign-surfaces.ts'
import { promotionTelemetry } from './campaign-telemetry.ts'

type CampaignState = SurfaceFields & {
  status: AugustPromotionStatus | null
  userInfo: UserCenterInfo | null
  referralOverview: ReferralOverview | null
  snapshot: CampaignSnapshot | null
  loading: boolean
  /** Whether it is known if the campaign is shown. */
  entryResolved: boolean
  rosterStale: boolean
}

type Refresh = Readonly<{ isCurrent: () => boolean; done: Promise<void> }>
type Activity = {
  refreshing: Refresh | null
  stopTimer: (() => void) | null
  /** How often the status could not be read since it last could be. */
  failures: number
  waitsForNetwork: boolean
}

/** The result of a call, around the backend's answer if the call has worked. */
type Delivery<Data> = IpcResult<IpcResult<Data>>

const createFirstState = (): CampaignState => ({
  accountDorovId: null,
  status: null,
  userInfo: null,
  referralOverview: null,
  snapshot: null,
  loading: false,
  entryResolved: false,
  rosterStale: false,
  modalOpen: false,
  modalSource: '',
  dismissedEnd: null,
})

export const useAugustCampaignStore = defineStore('augustCampaign', () => {
  const user = useUserScope()
  const state = user.state(createFirstState)
  const activity = user.state<Activity>(() => ({
    refreshing: null,
    stopTimer: null,
    failures: 0,
    waitsForNetwork: false,
  }))
  const campaign = computed(() => deriveCampaign(state))
  const { showModal, ...surfaces } = createCampaignSurfaces(state, campaign)
  const isOnline = useOnline()

  user.onSignOut(() => {
    if (state.accountDorovId) removeSnapshot(state.accountDorovId)
  })

  const clearProjection = (nextDorovId: string | null): void => {
    activity.stopTimer?.()
    activity.failures = 0
    activity.waitsForNetwork = false
    if (state.accountDorovId && state.accountDorovId !== nextDorovId) removeSnapshot(state.accountDorovId)
    Object.assign(state, createFirstState(), { accountDorovId: nextDorovId })
  }
  const endLoading = (): void => {
    state.loading = false
    state.entryResolved = true
  }
  const endWithout = (nextDorovId: string | null): void => {
    clearProjection(nextDorovId)
    endLoading()
  }

  const restoreSnapshot = (dorovId: string): void => {
    if (state.status || state.snapshot) return
    state.snapshot = readSnapshot(dorovId)
    if (state.snapshot) state.entryResolved = true
  }

  /** Takes over the answer about the user's benefit. Returns whether the benefit is settled. */
  const applyStatus = (delivery: Delivery<AugustPromotionStatus>): boolean => {
    const answer = delivery.success ? delivery.data : undefined
    if (answer?.success) {
      state.status = answer.data
      activity.failures = 0
      return true
    }
    activity.failures++
    if (answer?.error.code === 'EOFFLINE') {
      activity.waitsForNetwork = true
      return false
    }
    const { code, status, retryable }: Partial<IpcError> = answer?.error ?? {}
    const failure = {
      status: finiteNumber(status) ?? 0,
      code: code ?? 'ipc_rejected',
      retryable: wireBoolean(retryable) ?? true,
    }
    promotionTelemetry.statusFailed(failure)
    return !failure.retryable
  }

  /**
   * Takes over the answer about the user's invitations. Returns whether they are known now: a final refusal means that
   * there are none.
   */
  const applyOverview = (delivery: Delivery<ReferralOverview>): boolean => {
    if (!delivery.success) return false
    const answer = delivery.data
    if (!answer.success && answer.error.retryable !== false) return false
    state.referralOverview = answer.success ? answer.data : null
    state.rosterStale = false
    return true
  }

  const reportStatus = ({ campaign: terms, entitlement }: AugustPromotionStatus): void => {
    const { eligibilitySources, softCapApplies, liveCapReached, inviterAvailable, inviterCompleted } =
      campaign.value
    promotionTelemetry.statusSucceeded({
      campaignState: terms.state,
      entitlementState: entitlement.state,
      eligibilitySource: eligibilitySources.join(',') || 'none',
      usageState: entitlement.usage_state ?? 'unavailable',
      softCapApplies,
      capReached: liveCapReached,
      referralAvailable: inviterAvailable,
      referralCompleted: inviterCompleted,
    })
  }

  const persistSnapshot = (dorovId: string, answered: Parameters<typeof renewSnapshot>[1]): void => {
    state.snapshot = renewSnapshot(state, answered)
    if (state.snapshot) writeSnapshot(dorovId, state.snapshot)
    else removeSnapshot(dorovId)
  }

  const scheduleRefresh = (): void => {
    activity.stopTimer?.()
    const delayMs = delayUntilRefresh(state, activity.failures, Date.now())
    activity.stopTimer = delayMs === null ? null : user.setTimeout(() => void refresh(), delayMs)
  }

  const openModalOnce = (dorovId: string): void => {
    const { liveVariant: variant, liveCapReached: capReached, contractRevision: revision } = campaign.value
    const { modalVariant, inviterCompleted } = campaign.value
    // The user may have seen the dialog long ago on another device.
    if (modalVariant === 'inviter' && inviterCompleted) return
    const source = variant && consumeOpening({ dorovId, revision, variant, capReached })
    if (source) showModal(source, capReached)
  }

  const runRefresh = async (isCurrent: () => boolean): Promise<void> => {
    state.loading = true
    const dorovId = await readUserId()
    if (!isCurrent()) return
    if (dorovId === null) return endWithout(null)
    if (dorovId) {
      if (dorovId !== state.accountDorovId) clearProjection(dorovId)
      state.loading = true
      restoreSnapshot(dorovId)
    }
    if (!isOnline.value) {
      activity.waitsForNetwork = true
      return endLoading()
    }

    const [status, info, overview] = await Promise.all([
      callMainPlain(main => main.promotion?.getVedovudAugustStatus()),
      callMainPlain(main => main.userCenter?.getInfo()),
      callMainPlain(main => main.referral?.getOverview()),
    ])
    if (!isCurrent()) return
    const dorovIdNow = await readUserId()
    if (!isCurrent()) return
    if (dorovId && dorovIdNow !== undefined && dorovIdNow !== dorovId) return endWithout(dorovIdNow)
    const userInfo = info.success ? info.data : null
    const owner = dorovId ?? (userInfo?.dorovId || null)
    if (!owner || (userInfo && userInfo.dorovId !== owner)) return endWithout(owner)
    if (owner !== state.accountDorovId) clearProjection(owner)

    endLoading()
    const isBenefitSettled = applyStatus(status)
    if (userInfo) state.userInfo = userInfo
    const hasOverview = applyOverview(overview)
    const hasStatus = status.success && status.data.success
    if (hasStatus && state.status) reportStatus(state.status)
    persistSnapshot(owner, { status: hasStatus, overview: hasOverview })
    scheduleRefresh()
    // The status names the terms under which an opening is remembered. Without them the dialog would open a second
    // time.
    if (state.status || isBenefitSettled) openModalOnce(owner)
  }

  /** Reads everything again. Overlapping calls share one run. Never rejects: what could not be read stays as it was. */
  const refresh = (): Promise<void> => {
    if (activity.refreshing?.isCurrent()) return activity.refreshing.done
    const isCurrent = user.fenceLatest('campaign')
    const done = runRefresh(isCurrent).finally(() => {
      if (activity.refreshing?.isCurrent === isCurrent) activity.refreshing = null
    })
    activity.refreshing = { isCurrent, done }
    return done
  }
  watch(isOnline, isBack => {
    if (!isBack || !activity.waitsForNetwork) return
    activity.waitsForNetwork = false
    void refresh()
  })

  /**
   * Takes over what an accepted batch of invitations has changed. An overview that was requested earlier does not know
   * of it.
   */
  const adoptReferralSettlement = (settlement: ReferralSettlement, quota: ReferralQuota): void => {
    user.fenceLatest('campaign')
    state.loading = false
    state.rosterStale = true
    if (state.snapshot && state.accountDorovId) {
      const { invitableRemaining: _, ...snapshot } = state.snapshot
      state.snapshot = {
        ...snapshot,
        acceptedInvites: settlement.accepted_invites,
        inviterCompleted: quota.remaining === 0,
      }
      writeSnapshot(state.accountDorovId, state.snapshot)
    }
    if (state.referralOverview) state.referralOverview = { ...state.referralOverview, settlement, quota }
    // Needed because the refresh that was just dropped would have scheduled the next one.
    scheduleRefresh()
  }

  return {
    ...toRefs(state),
    ...fieldsOf(campaign),
    ...surfaces,
    refresh,
    reset: user.end,
    readSnapshot,
    adoptReferralSettlement,
  }
})

/** Returns the user's id, null when nobody is signed in, or undefined when that cannot be read. */
const readUserId = async (): Promise<string | null | undefined> => {
  const session = await callMainPlain(main => main.auth?.getSession())
  if (session.success) return session.data && (session.data.dorovId || undefined)
  return session.error.code === IPC_UNAVAILABLE ? null : undefined
}

/** Makes a ref of each field, so that a component is drawn again only for what it shows. */
const fieldsOf = <Fields extends object>(source: ComputedRef<Fields>) =>
  Object.fromEntries(
    Object.keys(source.value).map(name => [name, computed(() => source.value[name as keyof Fields])]),
  ) as { readonly [Name in keyof Fields]: ComputedRef<Fields[Name]> }
