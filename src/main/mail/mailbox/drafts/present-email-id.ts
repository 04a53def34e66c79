import type { OpsService } from '../../ops/ops-service.ts'

/** Returns the present id of a draft. Each upload can give it a new one, and a window may still know an earlier one. */
export const presentEmailId = (
  { opsService }: Readonly<{ opsService: OpsService | null }>,
  emailId: string,
): string => opsService?.resolveEmailId(emailId) ?? emailId
