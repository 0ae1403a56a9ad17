/**
 * The tools that act in the user's name or go on after the conversation. Only the main agent has them, and the
 * conversation shows their calls at once.
 */
export const OUTWARD_TOOLS = ['publish_article', 'create_scheduled_task', 'update_scheduled_task']
