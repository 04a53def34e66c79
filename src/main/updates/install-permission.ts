// Finds out whether the user may replace the application. On macOS that right can be missing. Then nothing is
// downloaded unasked, because the system would ask for an administrator's password out of the blue. Elsewhere nobody
// needs that right.

import { dirname } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { appBundleOf, type InstallerSystem } from './installer-system.ts'
import type { UpdateContext } from './update-context.ts'
import type { ReinstallReason, UpdateState } from './update-types.ts'

const log = getLogger('main')

export const probeInstallPermission = (updates: UpdateContext): void => {
  const { isPackaged, state, system, variables } = updates
  if (system.platform !== 'darwin') return
  if (isPackaged) probeBundle(state, system)
  else {
    state.needsAdministrator = variables.VEDOVUD_DEV_FORCE_PRIVILEGED === '1'
    state.hasForeignOwner = variables.VEDOVUD_DEV_FORCE_OWNER_MISMATCH === '1'
  }
}

const probeBundle = (state: UpdateState, system: InstallerSystem): void => {
  const bundle = appBundleOf(system)
  const isBundleWritable = system.isWritable(bundle)
  const isParentWritable = system.isWritable(dirname(bundle))
  const needsAdministrator = !isBundleWritable || !isParentWritable
  if (needsAdministrator !== state.needsAdministrator)
    log.info('[Updater] Privileged-install probe changed', {
      privileged: needsAdministrator,
      bundleWritable: isBundleWritable,
      parentWritable: isParentWritable,
      appBundle: bundle,
    })
  state.needsAdministrator = needsAdministrator

  const user = system.userId()
  const owner = system.ownerOf(bundle)
  const hasForeignOwner = user !== undefined && owner !== undefined && user !== owner
  if (hasForeignOwner !== state.hasForeignOwner)
    log.info('[Updater] Bundle ownership probe changed', {
      mismatch: hasForeignOwner,
      bundleUid: owner,
      processUid: user,
      appBundle: bundle,
    })
  state.hasForeignOwner = hasForeignOwner
}

export const isAuthRequired = ({ needsAdministrator, hasRefusedAdministrator }: UpdateState): boolean =>
  needsAdministrator || hasRefusedAdministrator

/** Allows or forbids automatic downloads. Called before each check. */
export const applyAutoDownloadGate = ({ state, track, updater }: UpdateContext): void => {
  const isRequired = isAuthRequired(state)
  updater.downloadsAutomatically = !isRequired
  if (!isRequired || state.reported.has('auth_required')) return
  state.reported.add('auth_required')
  track('update_auth_required_detected', { source: state.hasRefusedAdministrator ? 'declined' : 'probe' })
}

/** Undefined while the application can still update itself. */
export const findReinstallReason = ({ state, track }: UpdateContext): ReinstallReason | undefined => {
  const reasons: ReinstallReason[] = []
  // An application that belongs to another user but is writable updates without a question.
  if (state.hasForeignOwner && isAuthRequired(state)) reasons.push('owner_mismatch')
  if (state.isDownloadBlocked) reasons.push('download_failed')
  for (const reason of reasons.filter(reason => !state.reported.has(reason))) {
    state.reported.add(reason)
    const streak = reason === 'download_failed' && { streak: state.downloadFailureStreak }
    track('update_reinstall_required_detected', { reason, ...streak })
  }
  return reasons[0]
}
