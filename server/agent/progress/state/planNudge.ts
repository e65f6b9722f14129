/** Asks the model for a plan when no skill says by which stages the work goes. */
const PLAN_NUDGE = [
  '任务进度：当任务需要多个明显阶段（例如先读取资料、再整理核对、再产出文件，预计三个以上动作）时，',
  '动手前先用 TaskCreate 逐个建立阶段（subject 用名词短语，activeForm 用「正在…」），',
  '进入某阶段时用 TaskUpdate 标 in_progress，做完标 completed；阶段是给用户看的进度，不记录内部琐事。',
  '一问一答、单个动作的请求不要建阶段。',
  '不论是否建阶段，开始一个新动作前，先用一行话说你要做什么、为什么。',
].join('')

export const renderPlanNudge = () => PLAN_NUDGE
