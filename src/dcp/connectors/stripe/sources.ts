/** Stripe's sources. Two of them read lists inside other objects, such as an invoice's lines. */
import type { DcpSourceDocumentation } from "../../contract/source-definition.ts";
import type { Column } from "../frame/columns.ts";
import { count, documentation, formula, join, sum } from "../frame/documentation.ts";
import type { Query } from "../frame/requests.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";
import {
  customerColumns,
  invoiceColumns,
  invoiceLineColumns,
  priceColumns,
  productColumns,
  subscriptionColumns,
  subscriptionItemColumns,
} from "./columns.ts";

/**
 * One list endpoint as `walkList` needs it. The walk adds the page size and the cursor itself, and
 * `collectStripeRows` adds the created range to a source's main list, so an entry holds only what
 * is special to that list.
 */
export interface StripeList {
  readonly path: string;
  /**
   * Leaving this out adds no parameters. `walkList` spreads it after `limit` and before
   * `starting_after`, so a `limit` given here would replace the page size, while the cursor cannot
   * be replaced.
   */
  readonly query?: Query;
}

/**
 * Tells `readChildren` how to turn one parent object into several rows. It reads the list under
 * `embeddedKey`, writes the parent's id into `parentColumn` of each row, and calls `overflow` only
 * if Stripe says that the embedded list is incomplete. Most parents with short lists therefore
 * need no request of their own.
 */
export interface StripeChildren {
  /**
   * The member must hold a list in each parent that has a string id. If it is absent or has
   * another shape, decoding fails and the run ends with an error that names the parent and this
   * key, instead of passing over the parent's children.
   */
  readonly embeddedKey: string;
  /**
   * The key in the finished row, not in Stripe's record. It is written after `readRow` has applied
   * the columns, so the parent's id can replace or complete what was read there.
   */
  readonly parentColumn: string;
  /**
   * Whether a parent id in the child's own record takes precedence over the id of the object that
   * contains the child.
   */
  readonly usesOwnParentId: boolean;
  /** Where to read the rest of an incomplete list. `segment` is the id encoded for a path. */
  readonly overflow: (parent: { readonly id: string; readonly segment: string }) => StripeList;
}

/**
 * Everything that is specific to one source, so that `collectStripeRows` can treat them all alike.
 * `list` decides what is requested, `children` whether the rows come from the listed objects or
 * from lists inside them, and `columns` how one object becomes a row.
 */
export interface StripeSource extends SourceTexts {
  /** The list to read. If `children` is set, the list of their parents. */
  readonly list: StripeList;
  /**
   * Its presence alone switches the reading from one row per listed object to one row per embedded
   * child. A parent whose embedded list is empty and complete then adds no row.
   */
  readonly children?: StripeChildren;
  /**
   * Applied to the object that becomes the row. With `children` set, that is the child, so these
   * columns cannot reach members of the parent. The parent's id is the one value carried over,
   * through `parentColumn`.
   */
  readonly columns: readonly Column[];
  /**
   * Describes the rows to the reader of the data: their meaning, measures and joins.
   * `collectStripeRows` does not use it, so a change here leaves requests and rows as they are,
   * but a renamed column has to be renamed in the formulas and joins too.
   */
  readonly documentation: DcpSourceDocumentation;
}

/**
 * Shared by all the entries below, so a new value marks the documentation of every source as
 * changed, even if only one was edited.
 */
const revision = "2026-07-19.1";
const DOCS = "https://docs.stripe.com/api";
/**
 * Used by both `subscriptions` and `subscription_items`, so that the items cover the same
 * subscriptions as the parent source. Stripe leaves canceled subscriptions out of this list unless
 * the status is `all`, and without it both sources would lose them.
 */
const subscriptions = { path: "/v1/subscriptions", query: { status: "all" } };
/**
 * Shared by `invoices` and `invoice_line_items`. It sets no status, so drafts and void invoices
 * are listed along with paid ones.
 */
const invoices = { path: "/v1/invoices" };

/**
 * The keys are also the targets of the joins, so renaming `customers`, for instance, means
 * changing each `join` that names it. In `monthly_recurring_amount`, each price is divided by the
 * months that its interval covers: 12000 a year with quantity 2 gives 12000 × 2 / 12 = 2000, 3000
 * every 3 months gives 1000, and 1200 a week gives 1200 × 52 / 12 = 5200. A price without an
 * interval or a unit amount adds 0, and a missing quantity counts as 1.
 */
export const stripeSources: Readonly<Record<string, StripeSource>> = {
  customers: {
    label: "Customers",
    description: "All Stripe customers.",
    notes: "Full snapshot of Stripe customers. Join to subscriptions and invoices on customer id.",
    list: { path: "/v1/customers" },
    columns: customerColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per Stripe customer, including identity, account state, default currency, and custom metadata. Use this as the customer dimension for subscriptions and invoices.",
      reference: ["Stripe Customer object", `${DOCS}/customers/object`],
      measures: [count("customer_count", "Number of Stripe customers.")],
    }),
  },
  subscriptions: {
    label: "Subscriptions",
    description: "All Stripe subscriptions in every status, including canceled.",
    notes:
      "Fetched with status=all so canceled subscriptions are included — required for churn analysis.",
    list: subscriptions,
    columns: subscriptionColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per Stripe subscription across every lifecycle status, including canceled subscriptions. Use period, trial, and cancellation fields for recurring-revenue and churn analysis.",
      reference: ["Stripe Subscription object", `${DOCS}/subscriptions/object`],
      measures: [
        count("subscription_count", "Number of subscriptions across all statuses."),
        formula(
          "active_subscription_count",
          "SUM(CASE WHEN status IN ('active', 'trialing') THEN 1 ELSE 0 END)",
          "Number of subscriptions currently in an active or trialing state.",
        ),
      ],
      joins: [
        join("customer", "customers", "id", "Links each subscription to its Stripe customer."),
      ],
    }),
  },
  subscription_items: {
    label: "Subscription items",
    description: "Line items of every subscription with price details.",
    notes:
      "One row per subscription item with flattened price fields (unit amount, interval) for MRR normalization. Derived by walking all subscriptions.",
    list: subscriptions,
    children: {
      embeddedKey: "items",
      parentColumn: "subscription",
      usesOwnParentId: true,
      // This endpoint takes the parent as a query parameter, so it gets the plain `id` and not the
      // form encoded for a path. For the parent `sub_1` the walk asks for `/v1/subscription_items`
      // with `subscription=sub_1`, plus page size and cursor. An item normally names its
      // subscription itself, and the id of the walked parent only fills a gap.
      overflow: ({ id }) => ({ path: "/v1/subscription_items", query: { subscription: id } }),
    },
    columns: subscriptionItemColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per item on a Stripe subscription, with flattened price and product attributes for plan mix, quantity, metered usage, and recurring-revenue normalization.",
      reference: ["Stripe Subscription Item object", `${DOCS}/subscription_items/object`],
      measures: [
        count("subscription_item_count", "Number of subscription items."),
        formula(
          "monthly_recurring_amount",
          "SUM(COALESCE(price_unit_amount, 0) * COALESCE(quantity, 1) * CASE WHEN price_interval = 'year' THEN 1.0 / (12 * COALESCE(price_interval_count, 1)) WHEN price_interval = 'month' THEN 1.0 / COALESCE(price_interval_count, 1) WHEN price_interval = 'week' THEN 52.0 / (12 * COALESCE(price_interval_count, 1)) WHEN price_interval = 'day' THEN 365.0 / (12 * COALESCE(price_interval_count, 1)) ELSE 0 END)",
          "Recurring subscription item amount normalized to a monthly value, in the price currency minor unit.",
        ),
      ],
      joins: [
        join("subscription", "subscriptions", "id", "Links each item to its parent subscription."),
        join("price_id", "prices", "id", "Links each item to its Stripe price."),
        join("product_id", "products", "id", "Links each item to the product sold by its price."),
      ],
    }),
  },
  invoices: {
    label: "Invoices",
    description: "All Stripe invoices.",
    notes:
      "Durable billing history. paid_at comes from status_transitions. Amounts are integer minor units (cents).",
    list: invoices,
    columns: invoiceColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per Stripe invoice, including billing period, lifecycle status, reason, and monetary totals in currency minor units. Use paid_at for realized collections timing.",
      reference: ["Stripe Invoice object", `${DOCS}/invoices/object`],
      measures: [
        count("invoice_count", "Number of invoices."),
        sum("invoice_total", "total", "Sum of final invoice totals in currency minor units."),
        sum(
          "amount_paid",
          "amount_paid",
          "Sum collected against invoices in currency minor units.",
        ),
        sum("amount_due", "amount_due", "Sum still due on invoices in currency minor units."),
      ],
      joins: [
        join("customer", "customers", "id", "Links each invoice to its Stripe customer."),
        join(
          "subscription",
          "subscriptions",
          "id",
          "Links subscription-generated invoices to their subscription.",
        ),
      ],
    }),
  },
  invoice_line_items: {
    label: "Invoice line items",
    description: "Line items of every invoice with price details.",
    notes:
      "One row per invoice line item with flattened price fields. Derived by walking all invoices; the invoice column links back to the parent.",
    list: invoices,
    children: {
      embeddedKey: "lines",
      parentColumn: "invoice",
      usesOwnParentId: false,
      // Here the parent is part of the path, so the encoded `segment` is needed: a slash or
      // question mark in a raw id would change which address is requested. For `in_1` the path is
      // `/v1/invoices/in_1/lines`. With `usesOwnParentId` false, the invoice column always holds
      // the id of the invoice that was walked, whatever the line's own record says.
      overflow: ({ segment }) => ({ path: `/v1/invoices/${segment}/lines` }),
    },
    columns: invoiceLineColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per line on a Stripe invoice, with parent invoice, subscription, item, price, product, service period, quantity, and proration context.",
      reference: ["Stripe Invoice Line Item object", `${DOCS}/invoice-line-item/object`],
      measures: [
        count("invoice_line_item_count", "Number of invoice line items."),
        sum("line_item_amount", "amount", "Sum of line item amounts in currency minor units."),
      ],
      joins: [
        join("invoice", "invoices", "id", "Links each line item to its parent invoice."),
        join(
          "subscription",
          "subscriptions",
          "id",
          "Links subscription line items to their subscription.",
        ),
        join(
          "subscription_item",
          "subscription_items",
          "id",
          "Links subscription line items to their subscription item.",
        ),
        join("price_id", "prices", "id", "Links each line item to its Stripe price."),
        join("product_id", "products", "id", "Links each line item to its Stripe product."),
      ],
    }),
  },
  prices: {
    label: "Prices",
    description: "All Stripe prices, active and inactive.",
    notes: "Includes recurring interval fields used to normalize amounts to monthly values.",
    list: { path: "/v1/prices" },
    columns: priceColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per Stripe price, including one-time or recurring behavior, currency, unit amount, billing scheme, interval, and usage type. Inactive prices remain available for historical analysis.",
      reference: ["Stripe Price object", `${DOCS}/prices/object`],
      measures: [count("price_count", "Number of Stripe prices.")],
      joins: [join("product", "products", "id", "Links each price to the product it prices.")],
    }),
  },
  products: {
    label: "Products",
    description: "All Stripe products, active and inactive.",
    notes: "Product dimension for plan-level breakdowns.",
    list: { path: "/v1/products" },
    columns: productColumns,
    documentation: documentation({
      revision,
      dataset:
        "One row per Stripe product, including active state, customer-facing name and description, and custom metadata. Use this as the product dimension for prices and billing lines.",
      reference: ["Stripe Product object", `${DOCS}/products/object`],
      measures: [count("product_count", "Number of Stripe products.")],
    }),
  },
};
