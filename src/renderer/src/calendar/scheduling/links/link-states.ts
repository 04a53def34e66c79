// Whether a booking link can be published, and what the user can share.

import type { SchedulingEventType, SchedulingHost } from '#shared/types/scheduling.ts'

/**
 * A check reports one value at a time: the first rule that the link breaks.
 */
export type HostConfigurationError =
  'unsupportedMode' | 'requiredHostsMinimum' | 'invalidOwner' | 'duplicateHost' | 'singleHostOnly'

type GatedLink = Pick<SchedulingEventType, 'assignmentMode' | 'availabilityMode' | 'hosts'>

const LEAST_REQUIRED_HOSTS = 2

/**
 * Applies the rules in a fixed order and returns the first that fails. Missing fields count as a
 * single-host link with shared availability and no hosts, which passes.
 */
export const collectiveConfigurationError = ({
  assignmentMode = 'single',
  availabilityMode = 'shared',
  hosts = [],
}: GatedLink): HostConfigurationError | undefined => {
  const isCollective = assignmentMode === 'collective'
  if (availabilityMode !== 'shared' && !isCollective) return 'unsupportedMode'

  // The first host is taken as the owner, so the order of the array matters.
  const [owner] = hosts
  if (!owner) return isCollective ? 'requiredHostsMinimum' : undefined
  if (owner.role !== 'required' || owner.status !== 'accepted') return 'invalidOwner'
  // Equal ids collapse in the set: three hosts with two distinct ids give 2 < 3.
  if (new Set(hosts.map(host => host.dorov_id)).size < hosts.length) return 'duplicateHost'
  if (!isCollective) return hosts.length > 1 ? 'singleHostOnly' : undefined
  // The owner counts too, so an owner alone gives 1 < 2 and is refused.
  return hosts.filter(isRequiredHost).length < LEAST_REQUIRED_HOSTS ? 'requiredHostsMinimum' : undefined
}

/**
 * A host who is still pending counts, so that a missing answer is reported by
 * `collectiveConsentError` and not as too few hosts.
 */
const isRequiredHost = ({ role, status }: SchedulingHost): boolean =>
  role === 'required' && (status === 'accepted' || status === 'pending')

/** Set while somebody who must take part has not agreed yet. */
export const collectiveConsentError = ({
  assignmentMode,
  hosts = [],
}: GatedLink): 'consentPending' | undefined => {
  if (assignmentMode !== 'collective') return undefined
  // The owner is skipped, since the configuration check already demands that they have accepted.
  const isPending = hosts.slice(1).some(({ role, status }) => role === 'required' && status === 'pending')
  return isPending ? 'consentPending' : undefined
}

/** Checked before a link is published, and before a published one is saved. */
export const collectiveGateErrors = (
  eventType: GatedLink,
  cohostV2: boolean,
): Readonly<{
  configuration: HostConfigurationError | undefined
  consent: 'consentPending' | undefined
}> => {
  const configuration = collectiveConfigurationError(eventType)
  if (!cohostV2) return { configuration, consent: collectiveConsentError(eventType) }
  // With `cohostV2` only these two errors block a link. Too few required hosts or a pending answer
  // no longer do.
  const stillCounts = configuration === 'unsupportedMode' || configuration === 'duplicateHost'
  return { configuration: stillCounts ? configuration : undefined, consent: undefined }
}

export type PanelCardLinkState = 'generic' | 'needsHosts' | 'awaitingHosts' | 'readyToPublish'

export const panelCardLinkState = (eventType: SchedulingEventType): PanelCardLinkState => {
  const { assignmentMode, availabilityMode, status } = eventType
  if (assignmentMode !== 'collective' || availabilityMode === 'per_host' || status === 'active')
    return 'generic'
  // Passing false asks for the full check, without which a pending host could not lead to
  // 'awaitingHosts'.
  const { configuration, consent } = collectiveGateErrors(eventType, false)
  if (configuration) return configuration === 'unsupportedMode' ? 'generic' : 'needsHosts'
  return consent ? 'awaitingHosts' : 'readyToPublish'
}

export type LandingShareState =
  | Readonly<{ kind: 'noTypes' | 'noneListed' }>
  | Readonly<{ kind: 'single'; name: string }>
  | Readonly<{ kind: 'multiple'; count: number }>

/** What people find on the user's public page. */
export const landingShareState = (eventTypes: readonly SchedulingEventType[]): LandingShareState => {
  if (eventTypes.length === 0) return { kind: 'noTypes' }
  // Secret links are left out even when active: one public and one secret link give 'single', and
  // a lone secret link gives 'noneListed'.
  const listed = eventTypes.filter(({ status, isSecret }) => status === 'active' && !isSecret)
  const [first] = listed
  if (!first) return { kind: 'noneListed' }
  return listed.length === 1
    ? { kind: 'single', name: first.name }
    : { kind: 'multiple', count: listed.length }
}
