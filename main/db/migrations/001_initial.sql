-- Brands and their configuration.

CREATE TABLE IF NOT EXISTS brands (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL UNIQUE COLLATE NOCASE,
  website_urls TEXT DEFAULT '[]',
  logo_url TEXT,
  description TEXT,
  industry TEXT,
  aliases TEXT DEFAULT '[]',
  keywords TEXT DEFAULT '[]',
  country TEXT,
  province TEXT,
  city TEXT,
  is_favorite INTEGER NOT NULL DEFAULT 0,
  workflow_status TEXT NOT NULL DEFAULT 'init',
  enabled_platforms TEXT DEFAULT '[]',
  platforms_initialized INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'active',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_brands_industry ON brands (industry);
CREATE INDEX IF NOT EXISTS idx_brands_workflow_status ON brands (workflow_status);

CREATE TABLE IF NOT EXISTS brand_competitors (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  website_url TEXT,
  description TEXT,
  competitor_type TEXT,
  aliases TEXT DEFAULT '[]',
  keywords TEXT DEFAULT '[]',
  file_name TEXT,
  local_path TEXT,
  source TEXT DEFAULT 'agent',
  strengths TEXT DEFAULT '[]',
  weaknesses TEXT DEFAULT '[]',
  threat_level TEXT,
  competitor_brand_id TEXT,
  related_products TEXT DEFAULT '[]',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_competitors_brand_id ON brand_competitors (brand_id);
CREATE INDEX IF NOT EXISTS idx_brand_competitors_source ON brand_competitors (source);
CREATE INDEX IF NOT EXISTS idx_brand_competitors_competitor_brand_id ON brand_competitors (competitor_brand_id);

CREATE TABLE IF NOT EXISTS brand_products (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  description TEXT,
  product_type TEXT,
  price_range TEXT,
  target_audience TEXT,
  features TEXT DEFAULT '[]',
  website_url TEXT,
  aliases TEXT DEFAULT '[]',
  keywords TEXT DEFAULT '[]',
  file_name TEXT,
  local_path TEXT,
  source TEXT DEFAULT 'agent',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_products_brand_id ON brand_products (brand_id);
CREATE INDEX IF NOT EXISTS idx_brand_products_source ON brand_products (source);

CREATE TABLE IF NOT EXISTS cron_tasks (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  description TEXT,
  task_type TEXT NOT NULL,
  prompt TEXT,
  timeout_minutes INTEGER DEFAULT 30,
  cron_expression TEXT NOT NULL,
  is_default INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'active',
  last_run_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_cron_tasks_brand_id ON cron_tasks (brand_id);
CREATE INDEX IF NOT EXISTS idx_cron_tasks_status ON cron_tasks (status);

CREATE TABLE IF NOT EXISTS geo_opportunities (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  type TEXT NOT NULL,
  title TEXT NOT NULL,
  description TEXT,
  severity TEXT DEFAULT 'medium',
  status TEXT NOT NULL DEFAULT 'new',
  source TEXT,
  source_id TEXT,
  chat_id TEXT,
  metadata TEXT DEFAULT '{}',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_opportunities_brand_id ON geo_opportunities (brand_id);
CREATE INDEX IF NOT EXISTS idx_opportunities_status ON geo_opportunities (status);

-- Application-wide data.

CREATE TABLE IF NOT EXISTS ai_platforms (
  id TEXT PRIMARY KEY,
  code TEXT NOT NULL UNIQUE,
  name TEXT NOT NULL,
  site_url TEXT,
  icon_url TEXT,
  description TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS app_settings (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS tracking_events_queue (
  id TEXT PRIMARY KEY,
  type TEXT NOT NULL,
  name TEXT,
  profile_id TEXT NOT NULL,
  properties TEXT,
  created_at TEXT NOT NULL,
  attempts INTEGER DEFAULT 0,
  last_error TEXT,
  status TEXT DEFAULT 'pending'
);
CREATE INDEX IF NOT EXISTS idx_tracking_queue_status_created ON tracking_events_queue (status, created_at);

-- The knowledge base: documents, their chunks, and a full-text index that the application keeps in sync.

CREATE TABLE IF NOT EXISTS knowledge_items (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  item_type TEXT NOT NULL CHECK (item_type IN ('file', 'url', 'text', 'generated')),
  title TEXT NOT NULL,
  file_path TEXT NOT NULL,
  content_hash TEXT,
  index_version INTEGER,
  file_mtime REAL,
  file_size INTEGER,
  source_url TEXT,
  canonical_url TEXT,
  original_file_name TEXT,
  original_file_path TEXT,
  file_mime TEXT,
  status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'archived', 'deleted')),
  parse_status TEXT NOT NULL DEFAULT 'pending'
    CHECK (parse_status IN ('pending', 'parsing', 'completed', 'failed', 'skipped')),
  index_status TEXT NOT NULL DEFAULT 'pending'
    CHECK (index_status IN ('pending', 'indexing', 'completed', 'failed', 'skipped')),
  confidence REAL,
  expire_at TEXT,
  last_verified_at TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS idx_knowledge_items_brand_id ON knowledge_items (brand_id);
CREATE INDEX IF NOT EXISTS idx_knowledge_items_status ON knowledge_items (brand_id, status);
CREATE INDEX IF NOT EXISTS idx_knowledge_items_index_status ON knowledge_items (brand_id, index_status);

CREATE TABLE IF NOT EXISTS knowledge_chunks (
  rowid INTEGER PRIMARY KEY,
  knowledge_item_id TEXT NOT NULL REFERENCES knowledge_items (id) ON DELETE CASCADE,
  chunk_index INTEGER NOT NULL,
  chunk_content TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_knowledge_chunks_item_id ON knowledge_chunks (knowledge_item_id);

CREATE VIRTUAL TABLE IF NOT EXISTS knowledge_chunks_fts USING fts5 (
  knowledge_item_id UNINDEXED,
  chunk_index UNINDEXED,
  chunk_content,
  content = 'knowledge_chunks',
  content_rowid = 'rowid',
  tokenize = 'trigram'
);

-- The answers of the AI platforms and their analysis results.

CREATE TABLE IF NOT EXISTS search_results (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  product_id TEXT REFERENCES brand_products (id),
  question_id TEXT,
  question TEXT,
  platform_code TEXT NOT NULL,
  result_content TEXT,
  result_summary TEXT,
  hit_keywords TEXT,
  hit_alias TEXT,
  sentiment INTEGER DEFAULT 1,
  status TEXT NOT NULL DEFAULT 'completed',
  question_type INTEGER DEFAULT 0,
  started_at TEXT,
  completed_at TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_search_results_brand_platform ON search_results (brand_id, platform_code);
CREATE INDEX IF NOT EXISTS idx_search_results_brand_completed ON search_results (brand_id, completed_at);
CREATE INDEX IF NOT EXISTS idx_search_results_brand_question_type ON search_results (brand_id, question_type);
CREATE INDEX IF NOT EXISTS idx_search_results_brand_completed_platform_type
  ON search_results (brand_id, completed_at, platform_code, question_type);

CREATE TABLE IF NOT EXISTS search_result_prods (
  id TEXT PRIMARY KEY,
  search_result_id TEXT NOT NULL REFERENCES search_results (id) ON DELETE CASCADE,
  product_id TEXT,
  product_name TEXT,
  rank INTEGER,
  sentiment INTEGER,
  competitor_brand_id TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_srp_search_result ON search_result_prods (search_result_id);
CREATE INDEX IF NOT EXISTS idx_srp_product ON search_result_prods (product_id);

CREATE TABLE IF NOT EXISTS search_result_refs (
  id TEXT PRIMARY KEY,
  search_result_id TEXT NOT NULL REFERENCES search_results (id) ON DELETE CASCADE,
  ref_url TEXT,
  url_hash TEXT,
  ref_summary TEXT,
  ref_title TEXT,
  content_channel_id TEXT,
  ref_published_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_srr_search_result ON search_result_refs (search_result_id);
CREATE INDEX IF NOT EXISTS idx_srr_content_channel ON search_result_refs (content_channel_id);
CREATE INDEX IF NOT EXISTS idx_srr_url_hash ON search_result_refs (url_hash);
CREATE INDEX IF NOT EXISTS idx_srr_channel_urlhash ON search_result_refs (content_channel_id, url_hash);

CREATE TABLE IF NOT EXISTS search_result_keywords (
  id TEXT PRIMARY KEY,
  search_result_id TEXT NOT NULL REFERENCES search_results (id) ON DELETE CASCADE,
  sentiment_type INTEGER NOT NULL,
  product_id TEXT,
  keyword TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_srk_search_result ON search_result_keywords (search_result_id);

-- Daily indices, computed from the answers.

CREATE TABLE IF NOT EXISTS geo_brand_indices (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL, -- a competitor's id on a competitor's row, hence no reference
  product_id TEXT,
  mention_total_count INTEGER DEFAULT 0,
  top_mention_count INTEGER DEFAULT 0,
  conversation_total_count INTEGER DEFAULT 0,
  top_three_mention_count INTEGER DEFAULT 0,
  related_dialogues INTEGER DEFAULT 0,
  platform_code TEXT DEFAULT 'all',
  question_type INTEGER DEFAULT 0,
  record_date TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_bi_brand_product_platform_date
  ON geo_brand_indices (brand_id, product_id, platform_code, question_type, record_date);
CREATE INDEX IF NOT EXISTS idx_bi_brand_platform ON geo_brand_indices (brand_id, platform_code);
CREATE INDEX IF NOT EXISTS idx_bi_brand_date ON geo_brand_indices (brand_id, record_date);

CREATE TABLE IF NOT EXISTS geo_content_channels (
  id TEXT PRIMARY KEY,
  domain TEXT NOT NULL,
  name TEXT NOT NULL,
  url TEXT,
  alias TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_cc_domain ON geo_content_channels (domain);
CREATE INDEX IF NOT EXISTS idx_cc_name ON geo_content_channels (name);

CREATE TABLE IF NOT EXISTS geo_preference_indices (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  platform_code TEXT NOT NULL DEFAULT 'all',
  content_channel_id TEXT NOT NULL REFERENCES geo_content_channels (id),
  ref_website_count INTEGER DEFAULT 0,
  conversation_total_count INTEGER DEFAULT 0,
  record_date TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_pi_brand_platform_channel_date
  ON geo_preference_indices (brand_id, platform_code, content_channel_id, record_date);
CREATE INDEX IF NOT EXISTS idx_pi_brand_platform ON geo_preference_indices (brand_id, platform_code);
CREATE INDEX IF NOT EXISTS idx_pi_brand_date ON geo_preference_indices (brand_id, record_date);
CREATE INDEX IF NOT EXISTS idx_pi_channel ON geo_preference_indices (content_channel_id);

CREATE TABLE IF NOT EXISTS geo_emotion_indices (
  id TEXT PRIMARY KEY,
  product_id TEXT NOT NULL,
  platform_code TEXT NOT NULL DEFAULT 'all',
  positive_count INTEGER NOT NULL DEFAULT 0,
  neutral_count INTEGER NOT NULL DEFAULT 0,
  negative_count INTEGER NOT NULL DEFAULT 0,
  emotional_score REAL NOT NULL DEFAULT 0,
  related_dialogues INTEGER NOT NULL DEFAULT 0,
  positive_keyword TEXT,
  negative_keyword TEXT,
  record_time TEXT NOT NULL,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_ei_product_platform_time
  ON geo_emotion_indices (product_id, platform_code, record_time);
CREATE INDEX IF NOT EXISTS idx_ei_product_time ON geo_emotion_indices (product_id, record_time);
CREATE INDEX IF NOT EXISTS idx_ei_platform ON geo_emotion_indices (platform_code);

-- The questions for the platforms, and the workflows that ask them.

CREATE TABLE IF NOT EXISTS geo_questions (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  product_id TEXT REFERENCES brand_products (id) ON DELETE CASCADE,
  question_content TEXT NOT NULL,
  source_type INTEGER NOT NULL DEFAULT 0,
  question_type INTEGER NOT NULL DEFAULT 0,
  difficulty_level TEXT,
  micro_type TEXT,
  sub_scenario TEXT,
  search_intent TEXT,
  core_advantage TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_q_brand ON geo_questions (brand_id);
CREATE INDEX IF NOT EXISTS idx_q_product ON geo_questions (product_id);
CREATE UNIQUE INDEX IF NOT EXISTS idx_q_brand_product_content
  ON geo_questions (brand_id, COALESCE(product_id, ''), question_content);

CREATE TABLE IF NOT EXISTS browser_workflows (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  description TEXT,
  target_url TEXT,
  partition TEXT DEFAULT 'persist:default',
  version INTEGER NOT NULL DEFAULT 1,
  steps TEXT NOT NULL,
  retry_policy TEXT,
  fallback_to_agent INTEGER NOT NULL DEFAULT 1,
  output_type TEXT DEFAULT NULL,
  platform_code TEXT DEFAULT NULL,
  anomaly_config TEXT,
  require_login INTEGER DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'active',
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX IF NOT EXISTS idx_browser_workflows_brand_id ON browser_workflows (brand_id);
CREATE INDEX IF NOT EXISTS idx_browser_workflows_status ON browser_workflows (status);

CREATE TABLE IF NOT EXISTS browser_workflow_versions (
  id TEXT PRIMARY KEY,
  workflow_id TEXT NOT NULL REFERENCES browser_workflows (id) ON DELETE CASCADE,
  version INTEGER NOT NULL,
  steps TEXT NOT NULL,
  change_type TEXT NOT NULL,
  change_summary TEXT,
  agent_fallback_log TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (workflow_id, version)
);
CREATE INDEX IF NOT EXISTS idx_workflow_versions_workflow_id ON browser_workflow_versions (workflow_id);
CREATE INDEX IF NOT EXISTS idx_workflow_versions_version ON browser_workflow_versions (workflow_id, version);

CREATE TABLE IF NOT EXISTS search_result_analysis_jobs (
  id TEXT PRIMARY KEY,
  search_result_id TEXT NOT NULL REFERENCES search_results (id) ON DELETE CASCADE,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  status TEXT NOT NULL DEFAULT 'pending',
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  next_retry_at TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX IF NOT EXISTS idx_analysis_jobs_status_retry ON search_result_analysis_jobs (status, next_retry_at);
CREATE UNIQUE INDEX IF NOT EXISTS idx_analysis_jobs_result_id ON search_result_analysis_jobs (search_result_id);

CREATE TABLE IF NOT EXISTS geo_article_publishes (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  title TEXT,
  publish_url TEXT NOT NULL,
  url_hash TEXT NOT NULL,
  content_channel_id TEXT REFERENCES geo_content_channels (id) ON DELETE SET NULL,
  publish_date TEXT,
  status TEXT NOT NULL DEFAULT 'recorded',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_ap_brand_id ON geo_article_publishes (brand_id);
CREATE INDEX IF NOT EXISTS idx_ap_url_hash ON geo_article_publishes (url_hash);
CREATE INDEX IF NOT EXISTS idx_ap_content_channel ON geo_article_publishes (content_channel_id);
CREATE INDEX IF NOT EXISTS idx_ap_brand_channel ON geo_article_publishes (brand_id, content_channel_id);

DELETE FROM ai_platforms;
INSERT INTO ai_platforms (id, code, name, site_url, icon_url, created_at, updated_at) VALUES
  ('ai-001', 'deepseek', 'DeepSeek', 'https://chat.deepseek.com', '', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP),
  ('ai-002', 'wenxin', '文心一言', 'https://yiyan.baidu.com', '', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP),
  ('ai-003', 'qwen', '通义千问', 'https://www.tongyi.com', '', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP),
  ('ai-004', 'doubao', '豆包', 'https://www.doubao.com', '', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP),
  ('ai-005', 'kimi', 'Kimi', 'https://www.kimi.com', '', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP),
  ('ai-006', 'yuanbao', '腾讯元宝', 'https://yuanbao.tencent.com', '', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP);
