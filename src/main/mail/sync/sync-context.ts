import { setTimeout as sleep } from 'node:timers/promises'
import { SYNC_CONFIG } from '../tuning.ts'
import { createEmailCache } from './cache/email-cache.ts'
import type { OfflineSyncState, SyncConfig, SyncContext } from './sync-types.ts'

export type SyncCollaborators = Pick<SyncContext, 'storage' | 'emailApi'> &
  Partial<Pick<SyncContext, 'cache' | 'rateLimitGate' | 'getActiveFolder' | 'now' | 'delay'>> &
  Readonly<{ config?: Partial<SyncConfig> }>

const createDefaultSyncState = (): OfflineSyncState => ({
  phase: 'idle',
  initialSync: {
    isComplete: false,
    startedAt: null,
    completedAt: null,
    targetDays: SYNC_CONFIG.defaultSyncDays,
    accounts: {},
  },
  lastIncrementalSync: null,
  stats: { totalEmailsSynced: 0, totalBodiesSynced: 0, storageUsed: 0 },
})

export const createSyncContext = ({
  storage,
  emailApi,
  now = Date.now,
  cache = createEmailCache({ storage, now }),
  rateLimitGate,
  getActiveFolder = () => null,
  delay = ms => sleep(ms, undefined, { ref: false }),
  config,
}: SyncCollaborators): SyncContext => ({
  storage,
  emailApi,
  cache,
  rateLimitGate,
  getActiveFolder,
  config: { ...SYNC_CONFIG, ...config },
  now,
  delay,
  closing: new AbortController(),
  state: createDefaultSyncState(),
  mailboxAccounts: [],
  hooks: {},
  listeners: {},
  syncLogs: [],
  lastUpdateFolderAt: new Map(),
  updateFolderInFlight: new Map(),
  updateFolderRerun: new Map(),
  cutOffRuns: new WeakSet(),
  imapRetry: new Map(),
  outagesNoted: new Map(),
  resyncStorms: new Map(),
  firstPageNoTokenAt: new Map(),
  noTokenStreak: new Map(),
  noTokenLoopReported: new Set(),
  unsnoozedAt: new Map(),
  missedMoves: new Map(),
  missedDrafts: new Map(),
  missedFragments: new Map(),
  outlookDeltaState: new Map(),
  deltaDueNow: new Map(),
  feedHolds: new Map(),
  feedNews: new Map(),
  userMoves: new Map(),
  heldDepartures: new Map(),
  imapArrivals: new Map(),
  unannouncedArrivals: new Set(),
  feedWatches: new Set(),
  outlookFailedDeltaRetryAt: new Map(),
})
