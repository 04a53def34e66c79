import { listenToMain } from '#renderer/core/bridge.ts'

type Frame = Readonly<{
  openSettings: () => void
  reconnectAccountFromDeepLink: (email: string, platform: string) => Promise<void>
}>

/** What links and the tray ask of the frame itself. Mail and calendar hear the rest. */
export const useHostActions = ({ openSettings, reconnectAccountFromDeepLink }: Frame): void => {
  listenToMain(main =>
    main.inbox?.onAction(action => {
      if (action.kind === 'openSettings') openSettings()
      else if (action.kind === 'reconnectAccount')
        void reconnectAccountFromDeepLink(action.email, action.platform)
    }),
  )
}
