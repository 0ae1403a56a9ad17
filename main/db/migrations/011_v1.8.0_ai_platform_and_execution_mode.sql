ALTER TABLE ai_platforms ADD COLUMN execution_mode TEXT NOT NULL DEFAULT 'browser';
ALTER TABLE ai_platforms ADD COLUMN is_active INTEGER NOT NULL DEFAULT 0;

UPDATE ai_platforms SET is_active = 1, execution_mode = 'browser' WHERE code IN ('doubao', 'qwen', 'yuanbao', 'kimi');
UPDATE ai_platforms SET is_active = 0, execution_mode = 'server_api' WHERE code = 'deepseek';

DELETE FROM browser_workflows
WHERE brand_id = '__system__' AND (platform_code = 'deepseek' OR id = 'deepseek_search_workflow');
