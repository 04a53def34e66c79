import { foldAddress, isFromSelf } from '#shared/mail/addresses.ts'
import type { ColleagueOverlay } from '../store/state.ts'

/** Those whose calendars are shown: whoever looks at them plans a meeting with them. */
export const checkedColleagueAttendees = (
  overlays: readonly ColleagueOverlay[],
  ownAddresses: readonly string[] = [],
): readonly string[] => {
  const shown = overlays.filter(({ visible, errorCode }) => visible && errorCode === null)
  const addresses = shown.map(({ email }) => foldAddress(email))
  return [...new Set(addresses)].filter(
    address => address.includes('@') && !isFromSelf(address, ownAddresses),
  )
}
