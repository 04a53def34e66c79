// The places where meetings booked through a link can be held: video apps and physical places.

import { PROVIDER_LOGOS } from '#renderer/components/provider-logos.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { CONNECTABLE_SCHEDULING_VIDEO_PROVIDERS as MEETING_APPS } from '#shared/calendar/constants.ts'
import type { SchedulingLocationType, SchedulingVideoProviderOption } from '#shared/types/scheduling.ts'
import type { SchedulingPickerOption } from '../scheduling-picker-option.ts'

export type MeetingApp = (typeof MEETING_APPS)[number]
export type MeetingPlace = Exclude<SchedulingLocationType, 'video'>

export type LocationRow = Readonly<
  | {
      kind: 'app'
      /** "auto" leaves the choice to the link's calendar. */
      value: `video:${MeetingApp | 'auto'}`
      id: MeetingApp
      /** The default app of the link's own calendar. */
      isDefault: boolean
      notConnected: boolean
    }
  | { kind: 'place'; value: MeetingPlace; id: MeetingPlace; isDefault: false; notConnected: false }
>

type VideoProviders = readonly SchedulingVideoProviderOption[]

/** The app that belongs to the calendar's provider. */
export const autoMeetingApp = (
  calendarId: string,
  providers: VideoProviders,
): 'meet' | 'teams' | undefined => {
  const provider = calendarId.includes('-') ? calendarId.split('-', 1)[0] : undefined
  const app = provider === 'gmail' ? 'meet' : provider === 'outlook' ? 'teams' : undefined
  // Until the server has answered, every app can be chosen.
  const isAvailable = providers.find(({ id }) => id === app)?.available ?? true
  return isAvailable ? app : undefined
}

export const locationRows = (
  automaticApp: MeetingApp | undefined,
  providers: VideoProviders,
  isCollective: boolean,
  locationType: SchedulingLocationType,
): readonly LocationRow[] => {
  const apps = MEETING_APPS.map((id): LocationRow => {
    const provider = providers.find(option => option.id === id)
    const isDefault = id === automaticApp
    return {
      kind: 'app',
      value: `video:${isDefault ? 'auto' : id}`,
      id,
      isDefault,
      notConnected: provider !== undefined && !provider.available && provider.requiresConnection,
    }
  })
  // Several hosts cannot all make the phone call. A link that already uses the phone keeps it.
  const hasPhone = !isCollective || locationType === 'phone'
  const places: readonly MeetingPlace[] = hasPhone
    ? ['in_person', 'phone', 'custom']
    : ['in_person', 'custom']
  return [
    ...apps,
    ...places.map(id => ({ kind: 'place', value: id, id, isDefault: false, notConnected: false }) as const),
  ]
}

const PLACE_ICONS = { in_person: 'pin', phone: 'smartphone', custom: 'edit' } as const

export const locationOptions = (rows: readonly LocationRow[]): readonly SchedulingPickerOption[] => {
  const { t } = i18n.global
  return rows.map(row => {
    if (row.kind === 'place')
      return {
        value: row.value,
        name: t(`calendar.scheduling.location.${row.id}`),
        detail: t(`calendar.scheduling.editor.locationDetail.${row.id}`),
        icon: PLACE_ICONS[row.id],
        dividerBefore: row.id === 'in_person',
      }
    const { value, id, isDefault, notConnected } = row
    return {
      value,
      name: t(`calendar.scheduling.videoProvider.${id}`),
      iconSvg: logoOf(id),
      tags: [
        ...(isDefault ? [t('calendar.scheduling.editor.defaultTag')] : []),
        ...(notConnected ? [t('calendar.scheduling.editor.notConnectedTag')] : []),
      ],
      // A link that names this app and a link that uses the default meet in the same app.
      ...(isDefault && { aliases: [`video:${id}`] }),
    }
  })
}

const logoOf = (app: MeetingApp): string => {
  const { viewBox, shapes } = PROVIDER_LOGOS[app]
  const paths = shapes.map(({ path, color }) => `<path d="${path}" fill="${color}"/>`)
  return `<svg viewBox="${viewBox}" width="16" height="16" aria-hidden="true">${paths.join('')}</svg>`
}
