import { accountCases } from './account-cases.ts'
import { addressCases } from './address-cases.ts'
import type { Cases } from './cases.ts'
import { folderCases } from './folder-cases.ts'
import { idCases } from './id-cases.ts'

/** All cases. Windows, main process and database thread must agree on each. */
export const mailRuleCases: Cases = { ...addressCases, ...folderCases, ...idCases, ...accountCases }
