import { withTimeout } from '../../../../base/async/withTimeout.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Answers, Letter } from '../answers.ts'
import type { MailboxSettings } from '../mailboxSettings.ts'

interface Parts {
  answers: Pick<Answers, 'sendLetter'>
  settings: Pick<MailboxSettings, 'resolveEffectiveEmailConfig'>
}

interface MailedWorkspace {
  /** The workspace key. */
  projectName: string
  title: string
}

/** A page waits no longer for a slow mail server; the mail is in the outbox by then. */
const PATIENCE_MS = 10_000
const RULE = '━'.repeat(16)

/**
 * What people get to hear who open a workspace for mails, if their account is named by a mail address. They can hand it on
 * to whoever is to write there. None of these ever fails.
 */
export function createCodeMails({ log }: Pick<Environment, 'log'>, { answers, settings }: Parts) {
  async function send(
    { projectName }: MailedWorkspace,
    recipient: string,
    write: (serviceAddress: string) => Letter,
  ): Promise<void> {
    if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(recipient)) return
    try {
      const mailbox = await settings.resolveEffectiveEmailConfig()
      if (!mailbox) return
      const { address, connectorInstanceId: id } = mailbox
      const sending = answers.sendLetter(recipient, write(address), { id, address }, projectName)
      await withTimeout(sending, PATIENCE_MS)
    } catch (error) {
      log.warn('[Mail] Nobody was told how to write to a workspace:', messageOf(error))
    }
  }

  return {
    /** With the first code of a workspace. */
    sendWelcomeEmail: (workspace: MailedWorkspace, code: string, creator: string) =>
      send(workspace, creator, (address) => generateWelcomeEmail(workspace.title, address, code)),
    /** With each further one. */
    sendAuthCodeEmail: (workspace: MailedWorkspace, code: string, creator: string) =>
      send(workspace, creator, (address) => generateAuthCodeEmail(workspace.title, code, creator, address)),
    /** When its mail service is switched on. */
    sendWorkspaceIntroEmail: (workspace: MailedWorkspace, recipient: string, capabilities: Capabilities) =>
      send(workspace, recipient, () => generateWorkspaceIntroEmail(workspace.title, capabilities)),
  }
}

const generateWelcomeEmail = (name: string, address: string, code: string): Letter => ({
  subject: `✨ ${name} 已就绪，随时为您服务！`,
  content: `太好了！您的 AI 助手 "${name}" 已经准备好了 🎉

📧 我的邮箱: ${address}
🔑 授权码: ${code}

试着给我发封邮件吧！
${RULE}

发邮件给: ${address}
主题写: 你好 [${code}]
（授权码别忘了加在主题里哦）

然后您就会收到我的回复，就这么简单 😊

${RULE}

💡 小提示：

• 回复我的邮件可以继续聊，就像和同事对话
• 可以发附件给我（文档、图片都行）
• 问题写清楚点，我能更好地帮到您

📧 常见问题示例：

Q: 如何进行数据分析？
A: 直接把Excel文件发给我，说清楚需要分析什么

Q: 能帮我写代码吗？
A: 当然！告诉我需求、编程语言，我会尽力帮忙

Q: 支持哪些文件格式？
A: 支持文档、图片、表格等多种格式

有任何问题，直接发邮件给我就好！

期待为您服务 ✨

${name}`,
})

const generateAuthCodeEmail = (name: string, code: string, creator: string, address: string): Letter => ({
  subject: `🔑 新的授权码已生成 - ${name}`,
  content: `您好！

您的工作空间 "${name}" 的邮件服务授权码已经生成了。

授权码: ${code}

创建人: ${creator}

现在您可以：
• 发送邮件给我处理任务
• 在邮件中使用这个授权码
• 开始享受 AI 助手服务

💡 使用方法：
1. 发邮件给: ${address}
2. 在邮件主题中包含授权码: [${code}]
3. 描述您需要完成的工作

有任何问题，请随时联系！

${name} AI 助手`,
})

const CAPABILITIES = {
  dataAnalysis: '• 📊 数据分析和可视化',
  codeGeneration: '• 💻 代码编写和调试',
  documentProcessing: '• 📝 文档生成和处理',
  automation: '• 🤖 任务自动化',
}
/** Those that are missing here are there. */
type Capabilities = Partial<Record<keyof typeof CAPABILITIES, boolean>>

function generateWorkspaceIntroEmail(name: string, capabilities: Capabilities): Letter {
  const present = Object.entries({ ...CAPABILITIES }).filter(
    ([capability]) => capabilities[capability as keyof Capabilities] ?? true,
  )
  return {
    subject: `🎯 ${name} 能力介绍`,
    content: `欢迎使用 ${name}！

我是您的 AI 助手，可以帮您完成以下任务：

${present.map(([, line]) => line).join('\n')}

💡 使用建议：

1. 明确您的需求：告诉我您想做什么
2. 提供必要信息：相关文件、数据、背景说明
3. 分步骤处理：复杂任务可以拆分成多个步骤

📮 随时发邮件给我，我会尽快回复！

${name}`,
  }
}
