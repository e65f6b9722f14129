import { ANY_TOOL, changes, EVERYBODY, gated, reads, type ToolServer, WORKSPACE_AGENTS } from './toolRow.ts'

/** The tools with which an agent works on the contents of a workspace. */
export const WORKSPACE_SERVERS: ToolServer[] = [
  {
    server: 'workspace',
    defaultExposure: 'always_on',
    allowedActors: EVERYBODY,
    tools: {
      list_workspace_files: reads('查看工作空间文件', '按类型、名称和路径列出工作空间里的文件'),
      list_workspace_skills: reads('查看可用技能', '列出当前会话里可用的技能及其来源'),
    },
  },
  {
    server: 'workspace-files',
    allowedActors: WORKSPACE_AGENTS,
    operationFamily: 'file',
    tools: {
      describe_file: reads('查看文件状态', '说明一份文件的当前版本、定稿情况、责任方和发送记录'),
      finalize_file: gated('read_write', '将文件定稿', '把文件的当前版本定为终稿'),
    },
  },
  {
    server: 'artifact',
    allowedActors: EVERYBODY,
    tools: {
      create_artifact: changes('read_write', '发布成果', '把文件、表格、报告等成果发布到工作台'),
      list_artifacts: reads('查看成果列表', '列出工作空间里已发布的成果'),
      get_recent_artifact_errors: reads('查看成果错误', '列出最近发布或渲染成果时的错误'),
      get_review_state: reads('查看核对进度', '读取核对面板的当前状态'),
      get_artifact_media_summary: reads('查看成果媒体', '汇总成果引用和保存的媒体文件'),
      archive_review: changes('read_write', '归档核对记录', '把已完成的核对面板归档'),
    },
  },
  {
    server: 'document',
    allowedActors: EVERYBODY,
    tools: {
      inspect_pdf: reads('检查 PDF 文件', '查看 PDF 的页数、类型以及是否需要文字识别'),
      extract_pdf_text: reads('提取 PDF 文字', '从 PDF 中提取纯文本'),
      extract_pdf_markdown: reads('提取 PDF 内容', '从 PDF 中提取带结构的 Markdown'),
    },
  },
  {
    server: 'git',
    allowedActors: EVERYBODY,
    tools: {
      get_git_summary: reads('查看版本状态', '查看当前分支、提交和有改动的文件'),
      get_recent_commits: reads('查看提交记录', '列出最近的提交'),
      get_diff_summary: reads('查看改动摘要', '按文件汇总暂存或未暂存的改动'),
    },
  },
  {
    server: 'runtime',
    allowedActors: EVERYBODY,
    tools: {
      describe_runtime_state: reads('查看运行状态', '说明本次运行挂载了哪些工具以及原因'),
      show_agent_config_summary: reads('查看运行配置', '汇总本次运行的配置，不含任何密钥'),
      get_mcp_server_status: reads('查看工具服务状态', '查看各工具服务是否挂载、是否就绪'),
      request_runtime_install: changes(
        'config_change',
        '安装本地运行环境',
        '安装处理 Excel 和 Word 所需的本地运行环境',
      ),
      get_runtime_install_status: reads('查看安装进度', '查看本地运行环境的安装进度和结果'),
    },
  },
  {
    server: 'snapshot',
    allowedActors: WORKSPACE_AGENTS,
    operationFamily: 'protection_point',
    tools: {
      create_protection_point: changes('read_write', '创建保护点', '保存工作空间的当前状态，以便随时恢复'),
      list_protection_points: reads('查看保护点', '列出工作空间的保护点'),
      diff_protection_point: reads('比较保护点', '查看某个保护点之后有哪些文件变了'),
      restore_protection_point: gated(
        'read_write',
        '恢复到保护点',
        '把整个工作空间恢复到某个保护点，恢复前自动保存当前状态',
        { destructive: true },
      ),
    },
  },
  {
    server: 'database',
    allowedActors: EVERYBODY,
    tools: {
      list_database_connections: reads('查看数据库连接', '列出工作空间可用的数据库连接'),
      test_database_connection: reads('测试数据库连接', '检查数据库能否连通'),
      list_database_schemas: reads('查看数据库结构', '列出数据库里的模式'),
      inspect_database_schema: reads('查看数据表结构', '列出数据表及其字段'),
      preview_table: reads('预览数据表', '读取数据表的前若干行'),
      query_database: reads('查询数据库', '执行只读查询并返回结果'),
      create_table_artifact: reads('展示查询结果', '把一次查询的结果做成表格成果'),
      // The connector's own token only proves that the agent saw the statement's plan, not that a person did.
      execute_database_mutation: {
        ...changes('read_write', '修改数据库', '执行会改变数据的语句', { destructive: true }),
        requiresConfirmation: true,
      },
      create_mutation_report_artifact: changes('read_write', '生成变更报告', '把一次数据库变更整理成报告'),
    },
  },
  {
    server: 'records',
    allowedActors: WORKSPACE_AGENTS,
    operationFamily: 'record',
    tools: {
      list_datasets: reads('查看业务表', '列出组织登记的业务表'),
      describe_dataset: reads('查看业务表结构', '说明一张业务表的字段、业务键和来源'),
      query_records: reads('查询业务记录', '读取业务表里的记录'),
      propose_record: changes('read_write', '提交待补记录', '提出一条待人确认的记录'),
      adopt_record: gated('read_write', '采纳待补记录', '把待补记录转为正式记录'),
      discard_record: gated('read_write', '丢弃待补记录', '丢弃一条待补记录并留下痕迹'),
      save_record: gated('read_write', '保存业务记录', '新增或更新一条业务记录'),
      import_records: gated('read_write', '导入业务记录', '成批写入业务记录'),
    },
  },
  {
    server: 'ledger',
    allowedActors: WORKSPACE_AGENTS,
    tools: {
      query_ledger: reads('查询确认记录', '查询组织里已经确认过的事实', { crossWorkspace: true }),
      record_fact: changes('read_write', '记入确认记录', '把一条凭据齐全的事实记入组织台账'),
    },
  },
  {
    server: 'employee-memory',
    allowedActors: WORKSPACE_AGENTS,
    tools: {
      recall_memories: reads('查看记忆', '列出记住的关于用户的内容'),
      forget_memory: changes('read_write', '停用一条记忆', '按用户的要求停用一条记忆', {
        undo: '用户可以在设置·记忆里撤销',
      }),
      read_experience: reads('查看履职经验', '读取一条过往履职经验的全文'),
    },
  },
  {
    server: 'mail',
    allowedActors: WORKSPACE_AGENTS,
    operationFamily: 'mail',
    tools: {
      get_mail_status: reads('查看邮箱状态', '查看本人邮箱能否发信'),
      draft_email: changes('read_write', '起草邮件', '把邮件写入待发箱，不会发出'),
      send_email: gated('read_write', '发送邮件', '以用户本人的邮箱发出邮件', {
        confirmationMode: 'token_only',
        minimumApprover: 'human',
      }),
    },
  },
  {
    server: 'connector-activation',
    allowedActors: EVERYBODY,
    operationFamily: 'connector',
    tools: {
      list_available_connectors: reads('查看企业连接器', '列出组织提供的企业连接器及其启用状态'),
      activate_connector: gated('config_change', '启用企业连接器', '为工作空间或本次会话启用一个企业连接器'),
      deactivate_connector: changes('config_change', '停用企业连接器', '停用一个已启用的企业连接器'),
    },
  },
  {
    server: 'routine-admin',
    allowedActors: WORKSPACE_AGENTS,
    operationFamily: 'routine',
    tools: {
      list_routines: reads('查看例行任务', '列出工作空间的例行任务'),
      get_routine: reads('查看例行任务详情', '查看一项例行任务的定义、记忆和最近的运行'),
      create_routine: gated('create_delete', '新建例行任务', '新建一项按时间自动执行的任务'),
      update_routine: gated('config_change', '修改例行任务', '修改例行任务的定义，旧版本保留'),
      rollback_routine: gated('config_change', '回滚例行任务', '把例行任务恢复到以前的版本'),
      delete_routine: gated('create_delete', '删除例行任务', '删除例行任务，履职记录和记忆保留', {
        destructive: true,
      }),
      toggle_routine: changes('config_change', '启停例行任务', '启用或停用一项例行任务'),
      trigger_routine_run: changes('read_write', '立即执行例行任务', '马上执行一次例行任务'),
      record_routine_feedback: changes('read_write', '记录履职反馈', '把用户的反馈写进例行任务的记忆'),
    },
  },
  {
    server: 'academy',
    allowedActors: EVERYBODY,
    tools: {
      get_lesson_state: reads('查看课程进度', '查看课程的内容和学习进度'),
      report_lesson_progress: changes('read_write', '记录课程进度', '记录用户完成了课程的一幕', {
        allowedActors: WORKSPACE_AGENTS,
      }),
      report_lesson_completion: changes('read_write', '记录课程完成情况', '记录课程各项完成检查的结果', {
        allowedActors: WORKSPACE_AGENTS,
      }),
      record_triage_choice: changes('read_write', '记录起步方式', '记录用户选择的起步方式', {
        allowedActors: ['mivo'],
      }),
    },
  },
  {
    server: 'delegated-work',
    allowedActors: WORKSPACE_AGENTS,
    tools: {
      submit_work_outcome: changes('read_write', '提交完成情况', '声明受托工作完成到什么程度'),
      revise_work_contract: changes('read_write', '更改工作约定', '按用户在会话里的原话更改受托工作的约定'),
    },
  },
  // The tools of these two run in programs of their own, which may add some with any release.
  {
    server: 'excel',
    toolPack: 'spreadsheet',
    allowedActors: EVERYBODY,
    tools: {
      [ANY_TOOL]: changes('read_write', '处理表格文件', '读取和编辑 Excel 工作簿'),
    },
  },
  {
    server: 'office-word',
    allowedActors: EVERYBODY,
    tools: {
      [ANY_TOOL]: changes('read_write', '处理文字文档', '读取和编辑 Word 文档'),
    },
  },
]
