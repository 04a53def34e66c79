// Holds back pictures that the agent has written. A received mail can make it write one whose address tells a stranger
// what the agent knows. Such a draft is opened again later, also in Drafts, and the user may have added pictures by
// then, so this device remembers the agent's.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import { replaceWebAddresses } from '#renderer/core/html/web-addresses.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { readStoredChoice, storeChoice } from '#renderer/mail/store/email/accounts/stored-choices.ts'
import { stringsIn } from '#shared/read-fields.ts'
import { holdAgentAddress } from './held-pictures.ts'

const MAX_EARLIER = 2000

type Origin = Readonly<{
  /** True when the agent has written the text, and the user has changed nothing yet. */
  isByAgent: boolean
  /** HTML of the user, and of a mail whose pictures they have asked for. Pictures that it names are shown. */
  wanted: string
}>

/** Replaces the addresses of these pictures in parsed HTML that is in no window yet. */
export const holdAgentPictures = (content: HTMLElement, { isByAgent, wanted }: Origin): void => {
  const { userId } = useAccountsStore()
  const earlier = stringsIn(readStoredChoice('agentPictures', userId))
  if (!isByAgent && earlier.length === 0) return
  const shown = listWantedAddresses(wanted)
  const added = isByAgent ? listAddresses(content).difference(shown) : new Set<string>()
  const known = [...earlier.filter(address => !added.has(address)).slice(-MAX_EARLIER), ...added]
  if (added.size > 0) storeChoice('agentPictures', userId, known)
  const held = new Set(known).difference(shown)
  replaceWebAddresses(content, (address, plain) =>
    held.has(normalize(plain)) ? holdAgentAddress(address) : address,
  )
}

const listWantedAddresses = (html: string): ReadonlySet<string> => {
  const root = parseCanonicalInert(html)
  // Animations name no address, but tell only that another one follows.
  for (const animation of selectAll(root, '[attributeName]')) removeElement(animation)
  return listAddresses(root)
}

const listAddresses = (root: Element): ReadonlySet<string> => {
  const addresses = new Set<string>()
  replaceWebAddresses(root, (address, plain) => {
    addresses.add(normalize(plain))
    return address
  })
  return addresses
}

/** Writes an address in one form, because the browser and the providers' servers rewrite some. */
const normalize = (address: string): string => URL.parse(address, 'https://ui.invalid')?.href ?? address
