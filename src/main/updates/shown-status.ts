import type { UpdateStatus } from '#shared/types/update-status.ts'
import type { ForcedRestartBlocker } from './forced-restart.ts'
import { findReinstallReason, isAuthRequired } from './install-permission.ts'
import type { UpdateContext } from './update-context.ts'
import type { OwnStatus, UpdateState } from './update-types.ts'

/** Returns the status that the windows and the tray show. */
export const describeUpdate = (updates: UpdateContext): UpdateStatus => {
  const { location, state } = updates
  const own = state.isRestaging ? describeStaged(state) : state.status
  return {
    ...own,
    authRequired: isAuthRequired(state),
    authDeclined: state.declined !== undefined && state.declined.version === offeredVersion(state),
    reinstallRequired: findReinstallReason(updates) !== undefined,
    readOnlyVolume: location.getAppLocationState().readOnly,
  }
}

export const offeredVersion = ({ stagedVersion, status }: UpdateState): string | undefined =>
  stagedVersion ?? status.version

/** Returns why the application must not restart unasked, if there is a reason. */
export const forcedRestartBlocker = (updates: UpdateContext): ForcedRestartBlocker | undefined => {
  const { isRestaging, stagedVersion } = updates.state
  const { authRequired, downloaded, installing, readOnlyVolume, reinstallRequired } = describeUpdate(updates)
  if (isRestaging) return 'restaging'
  if (!downloaded || stagedVersion === undefined) return 'not_staged'
  if (installing) return 'install_in_progress'
  if (authRequired || reinstallRequired) return 'auth_required'
  return readOnlyVolume ? 'read_only_volume' : undefined
}

/** Describes the older version, which stays ready while a newer one downloads. */
const describeStaged = (state: UpdateState): OwnStatus => ({
  ...state.status,
  checking: false,
  available: true,
  downloading: false,
  downloaded: true,
  progress: 100,
  version: offeredVersion(state),
})
