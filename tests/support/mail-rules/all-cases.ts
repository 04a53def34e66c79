import { accountCases } from './account-cases.ts'
import { addressCases } from './address-cases.ts'
import type { Cases } from './cases.ts'
import { folderCases } from './folder-cases.ts'
import { idCases } from './id-cases.ts'

/** The windows, the main process and the database thread must agree on every one of them. */
export const mailRuleCases: Cases = { ...addressCases, ...folderCases, ...idCases, ...accountCases }
