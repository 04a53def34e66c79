// Whether an internal user gets new versions before everybody else.

import { ref } from 'vue'
import { callMain, callMainPlain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { writePreference } from '#renderer/core/preferences/write-preference.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'

const log = getLogger('Settings')

export const useUpdateChannel = () => {
  const { track } = useTracking()
  const isBetaUpdateChannel = ref(false)
  const betaUpdateChannelLoaded = ref(false)

  return {
    isBetaUpdateChannel,
    betaUpdateChannelLoaded,
    async refreshUpdateChannel(): Promise<void> {
      const answer = await callMainPlain(main => main.config?.getUpdateChannel())
      if (answer.success) isBetaUpdateChannel.value = answer.data === 'beta'
      else log.warn('[Settings] config.getUpdateChannel failed', answer.error)
      // Set after a failure too, so that whoever waits for it is not stuck. The switch then keeps
      // its previous value, which is off at first.
      betaUpdateChannelLoaded.value = true
    },
    async onToggleBetaUpdateChannel(isOn: boolean): Promise<void> {
      const isStored = await writePreference('updateChannel', main =>
        main.config?.setUpdateChannel(isOn ? 'beta' : null),
      )
      // Leaves before the ref changes, so the switch keeps showing the stored channel, and neither
      // the event nor the check follows.
      if (!isStored) return log.warn('[Settings] config.setUpdateChannel failed')
      isBetaUpdateChannel.value = isOn
      track('settings_update_channel_changed', { channel: isOn ? 'beta' : 'default' })
      // Comes after the write, so that the check runs with the new channel stored. Nobody waits
      // for its result.
      void callMain(main => main.update?.check())
    },
  }
}
