/** Builds a table of usage event names, each keyed by the name in upper case. */
const named = <const Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map(name => [name.toUpperCase(), name])) as { [N in Name as Uppercase<N>]: N }

const SYSTEM_LIFECYCLE_EVENTS = named(
  'sys_app_startup',
  'sys_app_quit',
  'sys_window_state_change',
  'sys_app_activation_change',
  'sys_system_menu_click',
)
const SYSTEM_HEALTH_EVENTS = named(
  'sys_process_crash',
  'sys_previous_native_crash',
  'sys_zombie_process_alert',
  'sys_unhandled_exception',
  'sys_native_load_failure',
  'sys_browserview_crash',
  'sys_worker_error',
)
const SYSTEM_SECURITY_EVENTS = named('sys_ssl_handshake_anomaly')
const SYSTEM_DB_EVENTS = named('sys_storage_limit_warn', 'sys_db_operation_error')
const SYSTEM_INFRA_EVENTS = named('sys_port_bind_collision')
const SYSTEM_UPDATE_EVENTS = named('sys_auto_update_flow')
const AUTH_EVENTS = named(
  'login_success',
  'login_failed',
  'auth_logout',
  'login_page_web_login_click',
  'login_page_link_click',
)
const INTERACTIVE_EVENTS = named('screen_view', 'screen_close', 'message_feedback')
const RENDERER_ERROR_EVENTS = named(
  'err_ui_render_error',
  'err_ipc_invoke_error',
  'err_api_http_error',
  'err_agent_runtime_error',
  'err_auth_token_error',
  'err_error_message_leak_check',
)
const WORKSPACE_EVENTS = named(
  'workspace_panel_toggle',
  'workspace_panel_resize',
  'workspace_settings_menu_click',
  'workspace_personal_center_click',
)
const BRAND_EVENTS = named(
  'workspace_brand_switch',
  'workspace_brand_create_click',
  'workspace_brand_logo_upload',
  'workspace_brand_logo_cancel',
  'workspace_brand_file_upload',
  'workspace_brand_file_cancel',
  'workspace_brand_link_add',
  'workspace_brand_link_remove',
  'workspace_brand_create_result',
  'workspace_brand_create_cancel',
  'workspace_brand_basic_info_save_result',
  'workspace_product_save_result',
  'workspace_product_delete',
  'workspace_competitor_save_result',
  'workspace_competitor_delete',
  'workspace_question_save_result',
  'workspace_question_delete',
  'workspace_brand_config_click',
  'workspace_brand_config_cancel',
  'workspace_brand_config_validation_error',
  'brand_config_industry_select',
)
const CHAT_EVENTS = named(
  'workspace_chat_create_click',
  'workspace_chat_select',
  'workspace_chat_rename',
  'workspace_chat_delete',
  'workspace_chat_batch_toggle',
  'workspace_chat_batch_delete',
  'workspace_chat_send',
  'workspace_chat_stop_click',
  'workspace_chat_retry_click',
  'workspace_chat_message_copy',
  'workspace_chat_message_delete',
  'workspace_chat_tool_click',
  'workspace_chat_thinking_toggle',
  'workspace_chat_suggestion_click',
  'workspace_chat_attachment_click',
  'workspace_chat_link_click',
  'workspace_composer_at_click',
  'workspace_composer_slash_click',
  'workspace_composer_mention_select',
)
const OPP_RISK_EVENTS = named(
  'workspace_opp_risk_click',
  'workspace_opp_risk_complete',
  'workspace_opp_risk_delete',
  'workspace_opp_risk_toggle',
)
const KNOWLEDGE_EVENTS = named(
  'workspace_knowledge_item_click',
  'workspace_knowledge_create',
  'workspace_knowledge_rename',
  'workspace_knowledge_move',
  'workspace_knowledge_resolve_conflict',
  'workspace_knowledge_delete',
  'workspace_knowledge_refresh',
  'workspace_knowledge_add_to_chat',
  'workspace_knowledge_import_file',
  'workspace_knowledge_import_url',
  'workspace_knowledge_editor_download',
  'workspace_knowledge_editor_export',
  'workspace_knowledge_editor_open_source',
  'workspace_knowledge_editor_save',
  'workspace_knowledge_editor_publish',
  'workspace_knowledge_publish_cover',
  'workspace_knowledge_publish_platform_manage',
  'workspace_knowledge_collapse_all',
  'workspace_knowledge_create_cancel',
  'workspace_knowledge_import_cancel',
)
const CRON_EVENTS = named(
  'workspace_cron_create_click',
  'workspace_cron_delete',
  'workspace_cron_update',
  'sys_cron_task_execute',
  'sys_cron_task_complete',
)
const BROWSER_EVENTS = named(
  'browser_navigate',
  'browser_navigate_error',
  'browser_reload',
  'browser_takeover',
  'browser_release',
  'browser_close',
  'browser_run_workflow',
  'browser_workflow_debug_toggle',
)
const BROWSER_CDP_EVENTS = named(
  'browser_cdp_snapshot',
  'browser_cdp_click',
  'browser_cdp_type',
  'browser_cdp_scroll',
  'browser_cdp_press_key',
  'browser_cdp_wait',
  'browser_cdp_extract',
  'browser_cdp_capture',
  'browser_cdp_viewport_set',
  'browser_cdp_viewport_clear',
  'browser_cdp_login_check',
)
const BROWSER_LIFECYCLE_EVENTS = named(
  'browser_open_start',
  'browser_open_complete',
  'browser_open_failed',
  'browser_navigate_start',
  'browser_navigate_complete',
  'browser_navigate_failed',
  'browser_close_complete',
  'browser_takeover_complete',
  'browser_release_complete',
  'browser_request_takeover',
)
const BROWSER_WEBVIEW_EVENTS = named(
  'browser_webview_register',
  'browser_webview_unregister',
  'browser_webview_rebuild',
)
const BROWSER_WORKFLOW_STEP_EVENTS = named('browser_workflow_step', 'browser_workflow_step_error')
const BROWSER_WORKFLOW_SELF_HEAL_EVENTS = named('browser_workflow_retry')
const BRAND_INSIGHT_EVENTS = named(
  'workspace_brand_insight_card_click',
  'workspace_brand_insight_pagination_change',
  'workspace_brand_insight_view_detail',
  'workspace_brand_insight_copy_answer',
  'workspace_brand_insight_time_range_change',
  'workspace_brand_insight_platform_change',
  'workspace_brand_insight_question_type_change',
)
const EMOTION_ANALYSIS_EVENTS = named(
  'workspace_emotion_analysis_time_range_change',
  'workspace_emotion_analysis_platform_change',
  'workspace_emotion_analysis_rank_sort',
  'workspace_emotion_analysis_keyword_tab_click',
  'workspace_emotion_analysis_answer_tab_click',
  'workspace_emotion_analysis_pagination_change',
  'workspace_emotion_analysis_view_detail',
  'workspace_emotion_analysis_copy_answer',
  'workspace_emotion_analysis_click_source',
  'workspace_emotion_analysis_close_detail',
)
const PREFERENCE_INSIGHT_EVENTS = named(
  'workspace_preference_insight_time_range_change',
  'workspace_preference_insight_platform_change',
  'workspace_preference_insight_question_type_change',
  'workspace_preference_insight_card_click',
  'workspace_preference_insight_rank_item_click',
  'workspace_preference_insight_rank_pagination_change',
  'workspace_preference_insight_view_detail',
  'workspace_preference_insight_close_detail',
  'workspace_preference_insight_detail_pagination_change',
  'workspace_preference_insight_click_article',
  'workspace_preference_insight_publish_sort_change',
  'workspace_preference_insight_publish_pagination_change',
  'workspace_preference_insight_publish_add_click',
  'workspace_preference_insight_publish_add_cancel',
  'workspace_preference_insight_publish_add_result',
  'workspace_preference_insight_publish_edit_toggle',
  'workspace_preference_insight_publish_edit_cancel',
  'workspace_preference_insight_publish_edit_result',
  'workspace_preference_insight_publish_delete_click',
  'workspace_preference_insight_publish_delete_result',
  'workspace_preference_insight_publish_delete_cancel',
  'workspace_preference_insight_publish_click_link',
)
const QUESTION_MATRIX_EVENTS = named(
  'workspace_qm_question_type_change',
  'workspace_qm_validation_error',
  'workspace_qm_edit_click',
  'workspace_qm_delete_click',
  'workspace_qm_data_fetch_result',
  'workspace_qm_delete_failure',
  'workspace_qm_delete_cancel',
)
const EDITOR_EVENTS = named(
  'editor_file_open',
  'editor_draft_restore',
  'editor_draft_discard',
  'editor_content_save',
  'editor_add_to_conversation',
  'editor_length_limit_exceeded',
  'editor_pdf_page_change',
  'editor_pdf_load_result',
  'editor_docx_load_result',
  'editor_ref_highlight',
)
const SETTINGS_EVENTS = named(
  'settings_tab_switch',
  'settings_close',
  'settings_theme_change',
  'settings_language_change',
  'settings_prevent_sleep_toggle',
  'settings_auto_industry_toggle',
  'settings_logout',
  'settings_check_update',
  'settings_restart_install',
  'settings_external_link_click',
)
const AGENT_EVENTS = named(
  'agent_llm_call',
  'agent_task_lifecycle',
  'agent_tool_use',
  'agent_industry_inferred',
)
const KNOWLEDGE_SEARCH_EVENTS = named(
  'workspace_knowledge_search_open',
  'workspace_knowledge_search_back',
  'workspace_knowledge_search_rule_toggle',
  'workspace_knowledge_search_refresh',
  'workspace_knowledge_search_clear',
  'workspace_knowledge_search_file_collapse',
  'workspace_knowledge_search_collapse_all',
  'workspace_knowledge_search_result_click',
)
const SEO_DIAGNOSIS_EVENTS = named(
  'seo_diagnosis_start',
  'seo_diagnosis_complete',
  'seo_diagnosis_failed',
  'seo_browser_busy',
  'seo_website_unreachable',
  'seo_all_platforms_failed',
)
const BRAND_CLAIM_EVENTS = named(
  'brand_claim_detected',
  'brand_claim_dialog_shown',
  'brand_claim_clicked',
  'brand_claim_dismissed',
  'brand_claim_create_failed',
)
const MEDIA_DELIVERY_EVENTS = named(
  'workbench_filter_ai_platforms',
  'workbench_filter_fans',
  'workbench_filter_duration',
  'workbench_filter_reset',
)
const MEDIA_PUBLISH_EVENTS = named(
  'media_publish_dialog_open',
  'media_publish_submit',
  'media_publish_payment_success',
  'media_publish_order_view',
  'media_publish_load_failed',
  'media_publish_checkout_error',
  'media_publish_price_changed',
  'media_publish_fulfillment_failed',
)

export const TRACKING_EVENTS = {
  ...SYSTEM_LIFECYCLE_EVENTS,
  ...SYSTEM_HEALTH_EVENTS,
  ...SYSTEM_SECURITY_EVENTS,
  ...SYSTEM_DB_EVENTS,
  ...SYSTEM_INFRA_EVENTS,
  ...SYSTEM_UPDATE_EVENTS,
  ...AUTH_EVENTS,
  ...INTERACTIVE_EVENTS,
  ...RENDERER_ERROR_EVENTS,
  ...WORKSPACE_EVENTS,
  ...BRAND_EVENTS,
  ...CHAT_EVENTS,
  ...OPP_RISK_EVENTS,
  ...KNOWLEDGE_EVENTS,
  ...CRON_EVENTS,
  ...BROWSER_EVENTS,
  ...BROWSER_CDP_EVENTS,
  ...BROWSER_LIFECYCLE_EVENTS,
  ...BROWSER_WEBVIEW_EVENTS,
  ...BROWSER_WORKFLOW_STEP_EVENTS,
  ...BROWSER_WORKFLOW_SELF_HEAL_EVENTS,
  ...BRAND_INSIGHT_EVENTS,
  ...EMOTION_ANALYSIS_EVENTS,
  ...PREFERENCE_INSIGHT_EVENTS,
  ...QUESTION_MATRIX_EVENTS,
  ...EDITOR_EVENTS,
  ...SETTINGS_EVENTS,
  ...AGENT_EVENTS,
  ...KNOWLEDGE_SEARCH_EVENTS,
  ...SEO_DIAGNOSIS_EVENTS,
  ...BRAND_CLAIM_EVENTS,
  ...MEDIA_DELIVERY_EVENTS,
  ...MEDIA_PUBLISH_EVENTS,
}

export type TrackingEvent = (typeof TRACKING_EVENTS)[keyof typeof TRACKING_EVENTS]
/** Records a usage event. It never throws and never blocks. */
export type Track = (name: TrackingEvent, properties?: Record<string, unknown>) => void

/** The events that include their caller's stack trace. */
const ERROR_TRACKING_EVENTS: readonly TrackingEvent[] = [
  'sys_process_crash',
  'sys_previous_native_crash',
  'sys_zombie_process_alert',
  'sys_unhandled_exception',
  'sys_native_load_failure',
  'sys_browserview_crash',
  'sys_worker_error',
  'sys_ssl_handshake_anomaly',
  'sys_db_operation_error',
  'sys_port_bind_collision',
  'login_failed',
  ...Object.values(RENDERER_ERROR_EVENTS),
  'workspace_brand_config_validation_error',
  'browser_navigate_error',
  'browser_open_failed',
  'browser_navigate_failed',
  'browser_workflow_step_error',
  'workspace_qm_validation_error',
  'workspace_qm_delete_failure',
  'media_publish_load_failed',
  'media_publish_checkout_error',
  'media_publish_fulfillment_failed',
]
export const ERROR_EVENT_NAMES: ReadonlySet<string> = new Set(ERROR_TRACKING_EVENTS)
const MAX_STACK_LENGTH = 4000

/** Returns the stack frames of the callers of `raiser`, one per line. */
function captureCallStack(raiser: (...args: any[]) => unknown = captureCallStack): string | undefined {
  const trace: { stack?: string } = {}
  Error.captureStackTrace?.(trace, raiser)
  return trace.stack?.split('\n').slice(1).join('\n').slice(0, MAX_STACK_LENGTH) || undefined
}

/** Adds the current call stack to an error event that has none. */
export function attachErrorStackIfNeeded(
  name: string,
  properties: Record<string, unknown>,
): Record<string, unknown> {
  if (!ERROR_EVENT_NAMES.has(name)) return properties
  if (typeof properties.error_stack === 'string' && properties.error_stack) return properties
  const stack = captureCallStack(attachErrorStackIfNeeded)
  return stack ? { ...properties, error_stack: stack } : properties
}
