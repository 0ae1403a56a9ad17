-- Workflows no longer repair themselves, so the sentence that requested it is removed from the task prompts.
UPDATE cron_tasks
SET
  prompt = trim(replace(replace(replace(prompt,
    char(10) || '若任务执行失败，则加载工作流自愈技能，尝试修复问题。', ''),
    ' ' || '若任务执行失败，则加载工作流自愈技能，尝试修复问题。', ''),
    '若任务执行失败，则加载工作流自愈技能，尝试修复问题。', '')),
  updated_at = CURRENT_TIMESTAMP
WHERE instr(prompt, '若任务执行失败，则加载工作流自愈技能，尝试修复问题。') > 0;
