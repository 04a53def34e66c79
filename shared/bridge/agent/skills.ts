import type {
  CleanupItem,
  HomeCreditState,
  NativeAgentSkill,
  SkillEdit,
  SkillInstallResult,
  SkillSchedule,
  SkillScheduleChange,
  SortSettings,
  TodoSubgroup,
} from '#shared/types/agent-home.ts'
import { operation } from '../table.ts'

type Skill = Readonly<{ slug: string }>

export const skillOperations = {
  homeSkills: operation<[], readonly NativeAgentSkill[]>(),
  homeLibrarySkills: operation<[], readonly NativeAgentSkill[]>(),
  /** Empty when the skill cannot be read. */
  homeSkillBody: operation<[skill: Skill & Readonly<{ ownerDorovId?: string | null }>], string>(),
  skillEdit: operation<[edit: SkillEdit], true>(),
  skillSetAutoExecute: operation<[change: Skill & Readonly<{ autoExecute: boolean }>], true>(),
  skillSetSchedule: operation<[change: SkillScheduleChange], SkillSchedule | null>(),
  skillDeleteSchedule: operation<[skill: Skill], true>(),
  skillResumeSchedule: operation<[skill: Skill], SkillSchedule | null>(),
  skillDelete: operation<[skill: Skill], true>(),
  /** Null when the server does not install the skill at once. */
  skillUpload: operation<[file: Readonly<{ fileName: string; content: string }>], NativeAgentSkill | null>(),
  /** Installs a skill from the files that the agent has delivered. */
  skillInstallFromProject: operation<
    [bundle: Readonly<{ projectId: string; path: string }>],
    SkillInstallResult
  >(),
} as const

export const homeSettingOperations = {
  homeSortSettingsGet: operation<[], SortSettings>(),
  /** Settings that are left out stay as they are. */
  homeSortSettingsUpdate: operation<[change: Partial<SortSettings>], SortSettings>(),
  homeCreditState: operation<[], HomeCreditState>(),
  homeSubgroupDigest: operation<[subgroup: TodoSubgroup], Readonly<{ digest: string }>>(),
  /** Supports only the action "archive". Items that fail come back with a reason. */
  homeCleanupBatch: operation<
    [batch: Readonly<{ action: string; items: readonly CleanupItem[] }>],
    Readonly<{ failed: readonly (CleanupItem & Readonly<{ reason: string }>)[] }>
  >(),
} as const
