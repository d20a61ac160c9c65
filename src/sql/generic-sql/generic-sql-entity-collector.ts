/** Collects the tables, columns and query results in a SQL text, each with its statement. */
import type { ParserRuleContext } from "antlr4ng";
import {
  AttrName,
  ColumnDeclareType,
  EntityCollector,
  StmtContextType,
  TableDeclareType,
} from "dt-sql-parser/dist/parser/common/entityCollector.js";
import { EntityContextType } from "dt-sql-parser/dist/parser/common/types.js";
import type { GenericSqlListener } from "./generated/GenericSqlListener.ts";
import {
  ColumnDefinitionContext,
  type ColumnRefContext,
  CreateTableStatementContext,
  type QuerySpecificationContext,
  SelectItemContext,
  type TableNameContext,
  type TableNameCreateContext,
} from "./generated/GenericSqlParser.ts";

/** The library compares the names of the parser's classes, so a bundle must not shorten them. */
export class GenericSqlEntityCollector extends EntityCollector implements GenericSqlListener {
  exitTableName(table: TableNameContext): void {
    this.pushEntity(table, EntityContextType.TABLE, undefined, {
      declareType: TableDeclareType.LITERAL,
    });
  }

  exitTableNameCreate(table: TableNameCreateContext): void {
    this.pushEntity(table, EntityContextType.TABLE_CREATE, [
      { attrName: AttrName.comment, endContextList: [CreateTableStatementContext.name] },
    ]);
  }

  exitColumnRef(column: ColumnRefContext): void {
    this.pushEntity(column, EntityContextType.COLUMN);
  }

  exitColumnDefinition(column: ColumnDefinitionContext): void {
    // Both attributes have the definition itself as their limit, while the comment of a table has
    // the whole create statement.
    const endContextList = [ColumnDefinitionContext.name];
    this.pushEntity(column, EntityContextType.COLUMN_CREATE, [
      { attrName: AttrName.colType, endContextList },
      { attrName: AttrName.comment, endContextList },
    ]);
  }

  /**
   * The select items of a query are left before the query itself, so their columns are already
   * pushed at this point.
   */
  exitQuerySpecification(query: QuerySpecificationContext): void {
    this.pushEntity(query, EntityContextType.QUERY_RESULT);
  }

  exitSelectItem(item: SelectItemContext): void {
    // `ASTERISK()` looks only at the direct children of the item, so it finds the one in `t.*`,
    // but not the sign in a product, which lies deeper in an expression.
    if (item.ASTERISK()) {
      this.pushEntity(item, EntityContextType.COLUMN, undefined, {
        declareType: ColumnDeclareType.ALL,
      });
      return;
    }
    this.pushEntity(
      item,
      EntityContextType.COLUMN,
      [{ attrName: AttrName.alias, endContextList: [SelectItemContext.name] }],
      {
        declareType: isSimpleColumnReference(item)
          ? ColumnDeclareType.LITERAL
          : ColumnDeclareType.EXPRESSION,
      },
    );
  }

  /**
   * This field has to stay above the exit fields, since fields are set from top to bottom and each
   * of those copies it. As an arrow function it keeps `this` when the listener is called.
   */
  readonly #close = (): void => {
    this.popStmt();
  };
  readonly enterSingleStatement = this.#opens(StmtContextType.COMMON_STMT);
  readonly exitSingleStatement = this.#close;
  /** A nested query counts as a statement of its own. */
  readonly enterQueryStatement = this.#opens(StmtContextType.SELECT_STMT);
  readonly exitQueryStatement = this.#close;
  readonly enterInsert = this.#opens(StmtContextType.INSERT_STMT);
  readonly exitInsert = this.#close;
  readonly enterUpdate = this.#opens(StmtContextType.COMMON_STMT);
  readonly exitUpdate = this.#close;
  readonly enterDelete = this.#opens(StmtContextType.COMMON_STMT);
  readonly exitDelete = this.#close;
  readonly enterCreateTable = this.#opens(StmtContextType.CREATE_TABLE_STMT);
  readonly exitCreateTable = this.#close;
  readonly enterAlterTable = this.#opens(StmtContextType.ALTER_TABLE_STMT);
  readonly exitAlterTable = this.#close;
  readonly enterDropTable = this.#opens(StmtContextType.COMMON_STMT);
  readonly exitDropTable = this.#close;

  /**
   * It may stand below the fields that call it, because private methods exist before the first
   * field is set. The returned function uses `this` only later, during the walk.
   */
  #opens(type: StmtContextType) {
    return (statement: ParserRuleContext): void => {
      this.pushStmt(statement, type);
    };
  }
}

/** White space around the column does not matter, since `getText` leaves it out. */
function isSimpleColumnReference(item: SelectItemContext): boolean {
  // For `a + 1 c` the text is `a+1c`, and the plus sign makes it an expression; `s.b` has none of
  // these characters and is simple. A space can only come from inside a token, so the quoted name
  // `"a b"` counts as an expression too.
  return !/[( +\-*/]/.test(item.getText());
}
