// Finds out what adding a typed address as co-host would do, first from what the window knows, then from what the
// server says about the person.

import { tryOnScopeDispose, useTimeoutFn } from '@vueuse/core'
import { reactive, shallowRef } from 'vue'
import { bareAddresses } from '#renderer/compose/typed-addresses.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { foldAddress, looksLikeEmail } from '#shared/mail/addresses.ts'
import type { SchedulingCohostLookup, SchedulingHost } from '#shared/types/scheduling.ts'
import { findHostByAddress } from './host-identity.ts'
import { isRemoved, type KnownPerson, type RosterDraft } from './roster-draft.ts'

export type HostLookup =
  | Readonly<{
      /** "none": no valid address. "self": the user's own. "duplicate": already a host. */
      kind: 'none' | 'self' | 'duplicate'
    }>
  | Readonly<{
      /** The address can be invited. "outside": the server knows of no connection to this person. */
      kind: 'add' | 'outside'
      email: string
    }>
  | (Readonly<{ kind: 'known'; email: string }> & KnownPerson)

const COHOST_LOOKUP_DELAY_MS = 400

/** The address alone, without text that was copied along, such as brackets. */
export const typedAddressOf = (typed: string): string => {
  const [address = typed, ...others] = bareAddresses(typed)
  return foldAddress(others.length > 0 ? typed : address)
}

export const lookupHostInput = (
  typed: string,
  hosts: readonly SchedulingHost[],
  draft: RosterDraft,
  ownAddresses: readonly string[],
): HostLookup => {
  const email = typedAddressOf(typed)
  if (!looksLikeEmail(email)) return { kind: 'none' }
  const isOwn = ownAddresses.some(address => foldAddress(address) === email)
  if (isOwn || findHostByAddress(hosts.slice(0, 1), email)) return { kind: 'self' }
  const present = hosts.filter(host => !isRemoved(draft, host))
  const isPresent = findHostByAddress(present, email) || draft.added.some(entry => entry.email === email)
  return isPresent ? { kind: 'duplicate' } : { kind: 'add', email }
}

/** Combines the local result with the server's answer, unless that is about another address. */
export const withServerLookup = (local: HostLookup, answer: SchedulingCohostLookup | null): HostLookup => {
  if (local.kind !== 'add' || answer?.address !== local.email) return local
  const { result, displayName } = answer
  if (result === 'self') return { kind: 'self' }
  if (result === 'other') return { ...local, kind: 'outside' }
  if (!displayName) return local
  const relationship = result === 'same_org' ? 'same_org' : 'external'
  return { ...local, kind: 'known', displayName, relationship }
}

/** Looks up the latest address once the user stops typing. Only one request runs at a time. */
export const useCohostLookup = () => {
  const answer = shallowRef<SchedulingCohostLookup | null>(null)
  let wanted: string | null = null
  let generation = 0
  let isAsking = false

  const ask = async (): Promise<void> => {
    const address = wanted
    if (isAsking || !address) return
    const started = generation
    isAsking = true
    const result = await callMain(main => main.calendar?.lookupSchedulingCohost(address))
    isAsking = false
    if (generation === started) answer.value = result.success ? result.data : null
    else if (!pause.isPending.value) void ask()
  }
  const pause = useTimeoutFn(() => void ask(), COHOST_LOOKUP_DELAY_MS, { immediate: false })

  const clear = (): void => {
    generation++
    wanted = null
    answer.value = null
    pause.stop()
  }
  tryOnScopeDispose(clear)

  const request = (address: string | null): void => {
    if (address && address === wanted) return
    clear()
    wanted = address
    if (address) pause.start()
  }

  return reactive({ answer, request, clear })
}
