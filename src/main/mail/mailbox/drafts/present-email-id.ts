import type { OpsService } from '../../ops/ops-service.ts'

/** Each upload of a draft can give it a new id, and a window may still know an earlier one. */
export const presentEmailId = (
  { opsService }: Readonly<{ opsService: OpsService | null }>,
  emailId: string,
): string => opsService?.resolveEmailId(emailId) ?? emailId
