import { type DeclarationNeeds, toMcpDeclaration } from '../distilling/toolServerDeclaration.ts'
import type { ToolServerDeclaration } from '../manifest/manifest.ts'

/** The program that it starts or the address that it calls, without any secret: a yes to a playbook is a yes to these. */
export function describeToolServer(needs: DeclarationNeeds, server: ToolServerDeclaration): string {
  const { declaration, envKeys } = toMcpDeclaration(needs, server)
  const { name, command, args = [], url } = declaration
  const variables = envKeys.length > 0 ? `（环境变量 ${envKeys.join('、')}）` : ''
  return `${name}：${url ?? [command, ...args].join(' ')}${variables}`
}
